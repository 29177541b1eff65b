import { ArrowRight } from 'lucide-react';
import { type MouseEvent, type ReactNode, useState } from 'react';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { Button } from '../../ui/Button';
import { FolderPath } from '../../ui/FolderPath';
import { Ring } from '../../ui/Ring';
import { StatusLine } from '../../ui/StatusLine';
import type { Message } from '../../ui/Tone';
import styles from './BatchFooter.module.css';

interface BatchFooterProps {
  outputDir: string;
  onChooseOutputDir: () => void;
  capability: RunnerCapability;
  pendingCount: number;
  message: Message;
  /** What the page is doing; empty when idle. */
  busyText: string;
  canStart: boolean;
  /** The number of pictures; without any the button shows `emptyLabel`. */
  total: number;
  emptyLabel: string;
  onStart: () => void;
  /** Further rows above the button. */
  children?: ReactNode;
}

/** The output folder, the price note and the start button of a batch page. */
export function BatchFooter(props: BatchFooterProps) {
  const { capability, pendingCount, message, total } = props;
  const [justStarted, setJustStarted] = useState(false);
  const busyText = props.busyText || (justStarted ? '正在提交…' : '');
  // A page accepts the next batch while the last is still being sent, so a repeated press would pay again.
  const start = async ({ detail }: MouseEvent) => {
    if (detail > 1) return;
    setJustStarted(true);
    props.onStart();
    await withMinimumDuration(Promise.resolve());
    setJustStarted(false);
  };
  return (
    <div className={styles.footer}>
      <div className={styles.folder}>
        <FolderPath path={props.outputDir} placeholder="请选择结果保存目录" />
        <Button disabled={Boolean(props.busyText)} onClick={props.onChooseOutputDir}>
          选择目录
        </Button>
      </div>
      <div className={styles.notes}>
        <span>
          {capability.available ? '实际扣点以最终结果为准' : capability.message || '正在检查可用能力…'}
        </span>
        {pendingCount > 0 && (
          <section aria-label="后台任务">
            <Ring small />
            后台任务 {pendingCount} 个
          </section>
        )}
      </div>
      {props.children}
      <StatusLine className={styles.status} message={message.text} tone={message.tone} />
      <Button
        look="strong"
        size="large"
        wide
        disabled={!props.canStart || !capability.available}
        busy={Boolean(busyText)}
        busyText={busyText}
        onClick={start}
      >
        {total > 0 ? `开始生成（${total} 张）` : props.emptyLabel}
        {total > 0 && <ArrowRight size={16} aria-hidden />}
      </Button>
    </div>
  );
}
