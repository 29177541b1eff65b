import { Hourglass, type LucideIcon, VideoOff } from 'lucide-react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { FeatureCatalogueEntry } from '../../../contracts/values/pages';
import { Button } from '../../ui/Button';
import { pageIcons } from '../pageIcons';
import styles from './ComingSoonPage.module.css';

interface PlaceholderProps {
  title: string;
  /** What can be used in the meantime. */
  open: readonly FeatureCatalogueEntry[];
  onNavigate: (page: string, businessMode?: BusinessMode) => void;
}

/** Stands where a page will be, and leads on to some that are there. */
export function ComingSoonPage({
  reason = '该功能待开放',
  ...props
}: PlaceholderProps & { reason?: string }) {
  return (
    <Placeholder
      {...props}
      icon={Hourglass}
      reason={reason}
      note="暂时无法使用，当前不会提交任务或产生扣点。"
    />
  );
}

/** Stands in for the video studio and the video tools, which this client doesn't have. */
export function NotIncludedPage({ wasGivenVideo, ...props }: PlaceholderProps & { wasGivenVideo: boolean }) {
  const note = wasGivenVideo
    ? '来自画布的视频没有被处理，也没有扣点，仍保留在画布中。'
    : '这里不会提交任务或产生扣点。';
  return <Placeholder {...props} icon={VideoOff} reason="本客户端不包含此功能" note={note} />;
}

function Placeholder({
  title,
  icon: Icon,
  reason,
  note,
  open,
  onNavigate,
}: PlaceholderProps & { icon: LucideIcon; reason: string; note: string }) {
  return (
    <section className={styles.page}>
      <div className={styles.card}>
        <Icon aria-hidden />
        <h1>{title}</h1>
        <p>{reason}</p>
        <small>{note}</small>
        <h2>现在可以使用</h2>
        <div className={styles.open}>
          {open.map(({ key, label, businessMode }) => (
            <Button key={key} icon={pageIcons[key]} onClick={() => onNavigate(key, businessMode)}>
              {label}
            </Button>
          ))}
        </div>
      </div>
    </section>
  );
}
