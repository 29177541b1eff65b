import { Hourglass, type LucideIcon, VideoOff } from 'lucide-react';
import type { ReactNode } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { FeatureCatalogueEntry } from '../../../contracts/values/pages';
import { Button } from '../../ui/Button';
import { pageIcons } from '../pageIcons';
import styles from './ComingSoonPage.module.css';

/** The placeholder for a page key without a screen. */
export function ComingSoonPage({ title }: { title: string }) {
  return (
    <Placeholder
      title={title}
      icon={Hourglass}
      reason="该功能待开放"
      note="暂时无法使用，当前不会提交任务或产生扣点。"
    />
  );
}

interface NotIncludedPageProps {
  title: string;
  wasGivenVideo: boolean;
  /** Features to offer instead. */
  open: readonly FeatureCatalogueEntry[];
  onNavigate: (page: string, businessMode?: BusinessMode) => void;
}

/** The placeholder for the video studio and the video tools, which this client doesn't have. */
export function NotIncludedPage({ title, wasGivenVideo, open, onNavigate }: NotIncludedPageProps) {
  const note = wasGivenVideo
    ? '来自画布的视频没有被处理，也没有扣点，仍保留在画布中。'
    : '这里不会提交任务或产生扣点。';
  return (
    <Placeholder title={title} icon={VideoOff} reason="本客户端不包含此功能" note={note}>
      <h2>现在可以使用</h2>
      <div className={styles.open}>
        {open.map(({ key, label, businessMode }) => (
          <Button key={key} icon={pageIcons[key]} onClick={() => onNavigate(key, businessMode)}>
            {label}
          </Button>
        ))}
      </div>
    </Placeholder>
  );
}

interface PlaceholderProps {
  title: string;
  icon: LucideIcon;
  reason: string;
  note: string;
  children?: ReactNode;
}

function Placeholder({ title, icon: Icon, reason, note, children }: PlaceholderProps) {
  return (
    <section className={styles.page}>
      <div className={styles.card}>
        <Icon aria-hidden />
        <h1>{title}</h1>
        <p>{reason}</p>
        <small>{note}</small>
        {children}
      </div>
    </section>
  );
}
