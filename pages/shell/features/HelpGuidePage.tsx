import { ArrowLeft, BookOpen, Coins, MessageSquareText, UserRound, Wallet } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../ui/Button';
import { HiddenHeading } from '../../ui/HiddenHeading';
import styles from './HelpGuidePage.module.css';
import { manualSections } from './manualSections';

const entries = [
  { icon: UserRound, title: '账号中心', text: '权益、余额与子账号', page: 'account' },
  { icon: Coins, title: '消耗日志', text: '近期任务的点数记录', page: 'points' },
  { icon: MessageSquareText, title: '工单中心', text: '提交问题、查看管理员回复', page: 'tickets' },
  { icon: Wallet, title: '充值中心', text: '服务端套餐与付款工单流程', page: 'recharge' },
] as const;

interface HelpGuidePageProps {
  onReturn?: () => void;
  onNavigate: (page: string) => void;
}

/** The help page: links to account pages, and the manual. */
export function HelpGuidePage({ onReturn, onNavigate }: HelpGuidePageProps) {
  const [manualOpen, setManualOpen] = useState(false);
  const openManual = { icon: BookOpen, title: '使用指南', text: '安装、登录、上传、生成、模板与扣点说明' };
  return (
    <div className={styles.page}>
      <header className={styles.head}>
        <HiddenHeading>{manualOpen ? '使用指南' : '帮助与账号'}</HiddenHeading>
        {manualOpen ? (
          <Button icon={ArrowLeft} onClick={() => setManualOpen(false)}>
            返回帮助与账号
          </Button>
        ) : (
          onReturn && (
            <Button icon={ArrowLeft} onClick={onReturn}>
              返回原页面
            </Button>
          )
        )}
      </header>
      {manualOpen ? (
        <section className={styles.manual} aria-label="完整使用指南">
          {manualSections.map(({ title, lines, image }) => (
            <article key={title}>
              <h2>{title}</h2>
              {lines.map((line) => (
                <p key={line}>{line}</p>
              ))}
              <img src={image} alt={title} draggable={false} />
            </article>
          ))}
        </section>
      ) : (
        <div className={styles.hub}>
          <h2>使用指南</h2>
          <p>按章节阅读说明与配图；从其他页面进入时可返回原页面。</p>
          <ul aria-label="帮助与账号入口">
            {[
              { ...openManual, open: () => setManualOpen(true) },
              ...entries.map((entry) => ({ ...entry, open: () => onNavigate(entry.page) })),
            ].map(({ icon: Icon, title, text, open }) => (
              <li key={title}>
                <Icon aria-hidden />
                <div>
                  <b>{title}</b>
                  <small>{text}</small>
                </div>
                <Button aria-label={`打开${title}`} onClick={open}>
                  打开
                </Button>
              </li>
            ))}
          </ul>
          <small>设置页当前待开放，默认保存路径只在首次设置引导中选择。</small>
        </div>
      )}
    </div>
  );
}
