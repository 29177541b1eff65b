import { ArrowRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { notePress } from '../../base/pressSeries';
import { PaidButton } from '../../forms/price/PaidButton';
import { type Price, unknownPrice } from '../../forms/price/Price';
import { submitLabelWithCost } from '../../forms/submitCost';
import type { Missing } from '../../forms/useMissingField';
import type { OrderPlan } from '../../tasks/generation-v2/planOrder';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { Button } from '../../ui/Button';
import { FolderPath } from '../../ui/FolderPath';
import { onFirstClick } from '../../ui/onFirstClick';
import { Ring } from '../../ui/Ring';
import { StatusLine } from '../../ui/StatusLine';
import { type Message, noMessage } from '../../ui/Tone';
import styles from './BatchFooter.module.css';

interface BatchFooterProps {
  outputDir: string;
  onChooseOutputDir: () => void;
  capability: RunnerCapability;
  /** Replaces the price note while the model is not available. */
  unavailableText: string;
  pendingCount?: number;
  message: Message;
  /** What the page is doing; empty when idle. */
  busyText: string;
  /** What the next press asks for, and why it asks for nothing. */
  next: OrderPlan;
  refusal: string;
  price: Price | undefined;
  missing: Missing | undefined;
  label: string;
  hasArrow: boolean;
  onStart: () => void;
  /** Orders all pictures once more, beside those that are being made. */
  onAnother: () => void;
  /** Further rows above the button. */
  children?: ReactNode;
}

/** The output folder, the price note and the start button of a batch page. */
export function BatchFooter(props: BatchFooterProps) {
  const { capability, pendingCount = 0, busyText, next, refusal } = props;
  // One line says what the next press does, or that the batch is under way.
  const outdone = refusal ? 'working' : next.note && !busyText && 'neutral';
  const message = props.message.tone === outdone ? noMessage : props.message;
  const cost = props.price?.points ? `${props.price.points} 点` : props.price?.isAwaited ? '待报价' : '';
  return (
    <div className={styles.footer}>
      <div className={styles.folder} data-field="folder">
        <FolderPath path={props.outputDir} placeholder="请选择结果保存目录" />
        <Button disabled={Boolean(busyText)} onClick={props.onChooseOutputDir}>
          选择目录
        </Button>
      </div>
      <div className={styles.notes}>
        <span>{capability.available ? '实际扣点以最终结果为准' : props.unavailableText}</span>
        {pendingCount > 0 && (
          <section aria-label="后台任务">
            <Ring small />
            后台任务 {pendingCount} 个
          </section>
        )}
      </div>
      {props.children}
      <PaidButton
        label={
          <>
            {props.label}
            {props.hasArrow && <ArrowRight size={16} aria-hidden />}
          </>
        }
        price={props.price}
        message={message}
        missing={props.missing}
        disabled={!capability.available || refusal}
        busy={Boolean(busyText)}
        busyText={busyText}
        onPress={onFirstClick(props.onStart)}
      >
        {!refusal && !busyText && <StatusLine quiet message={{ text: next.note, tone: 'neutral' }} />}
        {refusal && (
          <>
            <StatusLine quiet message={{ text: refusal, tone: 'working', isAnnounced: true }} />
            <Button
              look="quiet"
              size="small"
              tooltip={props.price?.note}
              disabled={Boolean(busyText)}
              onClickCapture={notePress}
              onClick={() => (props.price ?? unknownPrice).press(props.onAnother)}
            >
              {submitLabelWithCost('再生成一批', cost)}
            </Button>
          </>
        )}
      </PaidButton>
    </div>
  );
}
