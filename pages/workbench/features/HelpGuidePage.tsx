import { ArrowLeft, ArrowUpRight, Coins, MessageSquareText, UserRound, Wallet } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../ui/Button';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { ImagePreviewDialog } from '../../ui/ImagePreviewDialog';
import { SectionList } from '../../ui/SectionList';
import { breadcrumbOf, sideNavGroups } from '../navGroups';
import styles from './HelpGuidePage.module.css';
import { manualSections } from './manualSections';

const accountPages = [
  { icon: UserRound, title: '账号中心', page: 'account' },
  { icon: Coins, title: '消耗日志', page: 'points' },
  { icon: MessageSquareText, title: '工单中心', page: 'tickets' },
  { icon: Wallet, title: '充值中心', page: 'recharge' },
] as const;

// The manual describes the domestic pages.
const groups = sideNavGroups('domestic');

interface HelpGuidePageProps {
  /** The place of the open chapter; a negative one counts from the end. */
  chapter: number;
  onChapterChange: (chapter: number) => void;
  onReturn?: () => void;
  onNavigate: (page: string) => void;
}

/** The manual, a chapter at a time, and the way to the account pages. */
export function HelpGuidePage(props: HelpGuidePageProps) {
  const { chapter, onChapterChange, onReturn, onNavigate } = props;
  const [isEnlarged, setEnlarged] = useState(false);
  const { title, pages, lines, image } = manualSections.at(chapter) ?? manualSections[0];
  return (
    <div className={styles.page}>
      <HiddenHeading>帮助与账号</HiddenHeading>
      <section className={styles.manual} aria-label="完整使用指南">
        <SectionList
          title="使用指南"
          sections={manualSections.map(({ title: label }) => ({ key: label, label }))}
          current={title}
          onSelect={(key) => onChapterChange(manualSections.findIndex((section) => section.title === key))}
        />
        <article key={title} className={styles.chapter}>
          <header>
            <h2>{title}</h2>
            {onReturn && (
              <Button icon={ArrowLeft} onClick={onReturn}>
                返回原页面
              </Button>
            )}
          </header>
          {lines.map((line) => (
            <p key={line}>{line}</p>
          ))}
          {pages.length > 0 && (
            <div className={styles.pages}>
              {pages.map((page) => (
                <Button key={page} size="small" onClick={() => onNavigate(page)}>
                  {breadcrumbOf(groups, page, 'domestic').join(' / ')}
                  <ArrowUpRight aria-hidden />
                </Button>
              ))}
            </div>
          )}
          <button type="button" aria-label={`放大${title}的配图`} onClick={() => setEnlarged(true)}>
            <img src={image} alt={title} draggable={false} />
          </button>
        </article>
      </section>
      <footer className={styles.foot}>
        {accountPages.map(({ icon, title, page }) => (
          <Button
            key={page}
            look="quiet"
            icon={icon}
            aria-label={`打开${title}`}
            onClick={() => onNavigate(page)}
          >
            {title}
          </Button>
        ))}
        <small>设置页当前待开放，默认保存路径只在首次设置引导中选择。</small>
      </footer>
      {isEnlarged && (
        <ImagePreviewDialog
          label="使用指南配图"
          title={title}
          images={[image]}
          index={0}
          imageText={() => title}
          onIndexChange={() => {}}
          onClose={() => setEnlarged(false)}
        />
      )}
    </div>
  );
}
