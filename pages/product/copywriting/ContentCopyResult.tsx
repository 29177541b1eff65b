import { CircleAlert, NotebookPen } from 'lucide-react';
import type { Ref } from 'react';
import { formatExactPoints, hasPointValue } from '../../../contracts/values/points';
import { useWhileShort } from '../../forms/price/useWhileShort';
import { StepLogList } from '../../tasks/cards/StepLogList';
import { runtimeStatusLabel, type TaskRuntime } from '../../tasks/records/TaskRuntime';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import { Collapsible } from '../../ui/Collapsible';
import { CopyActionButton } from '../../ui/CopyActionButton';
import { EmptyState } from '../../ui/EmptyState';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import type { Message } from '../../ui/Tone';
import fields from '../layout/fields.module.css';
import styles from './ContentCopyResult.module.css';
import { type ContentPackage, formatContentCopyAll, hashtagTopics } from './ContentPackage';
import { CopyTextList } from './CopyTextList';
import type { CopyText } from './CopyTexts';
import { COPY_RESULT_LABELS, type CopyKind } from './copyKinds';

interface ContentCopyResultProps {
  kind: CopyKind;
  runtime: TaskRuntime;
  texts: readonly CopyText[];
  openId: string;
  unreadIds: readonly string[];
  /** The field of the open text. */
  body: Ref<HTMLTextAreaElement>;
  copyNotice: Message;
  onCopy(label: string, text: string): void;
  onBodyChange(text: string): void;
  onOpen(id: string): void;
}

function pointsText(result: ContentPackage | null): string {
  if (hasPointValue(result?.chargedPoints)) return `实际扣点：${formatExactPoints(result?.chargedPoints)} 点`;
  if (hasPointValue(result?.estimatedPoints))
    return `预计扣点：${formatExactPoints(result?.estimatedPoints)} 点`;
  return '扣点以实际结算为准';
}

/** The text as a document, beside a column of topics, suggestions, risks and the step log. */
export function ContentCopyResult(props: ContentCopyResultProps) {
  const { kind, runtime, texts, openId, unreadIds, onOpen } = props;
  const { status } = runtime;
  const result = texts.find(({ id }) => id === openId)?.content ?? null;
  const failure = useWhileShort({
    text: status === 'failed' ? runtime.message : '',
    tone: 'error',
    reason: runtime.reason,
    isAnnounced: true,
  });
  const labels = COPY_RESULT_LABELS[kind];
  const tone = status === 'completed' ? 'success' : status === 'failed' ? 'error' : 'working';
  // Until a new text has arrived, the earlier one stays, whose points say nothing of this request.
  const charged = status === 'idle' || status === 'completed' ? result : null;
  const isLogOpen = status !== 'idle' && status !== 'completed';
  return (
    <>
      <header className={styles.head}>
        <h2>文案结果</h2>
        {status !== 'idle' && <StatusChip label={runtimeStatusLabel(status)} tone={tone} />}
      </header>
      {result && <StatusLine message={failure} className={styles.notice} />}
      <div className={styles.columns}>
        {result ? (
          <div className={styles.document}>
            {texts.length > 1 && <CopyTextList {...{ texts, openId, unreadIds, onOpen }} />}
            <CopyDocument key={openId} {...props} result={result} />
          </div>
        ) : failure.text ? (
          <div className={styles.failure}>
            <EmptyState
              alone
              icon={CircleAlert}
              title={failure.text}
              text="填写的内容仍保留，处理后可再次生成。"
              action={<RechargeLink reason={failure.reason} />}
            />
          </div>
        ) : (
          <EmptyState
            alone
            icon={NotebookPen}
            title="还没有文案结果。"
            text="填写左侧内容后可生成；发布前请审核文案。"
          />
        )}
        <div className={styles.side}>
          {result && (
            <div className={styles.suggested}>
              <Collapsible title="话题、图片页建议与风险提示" defaultOpen>
                <SuggestionList
                  title={labels.topics}
                  items={hashtagTopics(result.topics)}
                  emptyText="服务端未返回话题标签"
                  look="chips"
                />
                <SuggestionList
                  title={labels.pages}
                  items={result.imageTextSuggestions}
                  emptyText="服务端未返回图片页文字建议"
                  look="lines"
                />
                <SuggestionList
                  title={labels.risks}
                  items={result.riskWarnings}
                  emptyText="暂无风险提示"
                  look="risks"
                />
              </Collapsible>
            </div>
          )}
          <Collapsible key={status} title="任务进度与费用" defaultOpen={isLogOpen}>
            <div className={fields.stack}>
              <p className={fields.spread}>
                <span>{charged?.taskId ? publicTaskCode(charged.taskId) : '尚无任务编号'}</span>
                <span>{pointsText(charged)}</span>
              </p>
              <StepLogList runtime={runtime} />
            </div>
          </Collapsible>
        </div>
      </div>
    </>
  );
}

function CopyDocument(props: ContentCopyResultProps & { result: ContentPackage }) {
  const { kind, result, body, copyNotice, onCopy, onBodyChange } = props;
  const [title = '正文文案', ...otherTitles] = result.titleOptions;
  return (
    <>
      <h3>{title}</h3>
      <textarea
        ref={body}
        aria-label="正文文案"
        placeholder="服务端未返回正文文案"
        value={result.body}
        onChange={(event) => onBodyChange(event.currentTarget.value)}
      />
      <fieldset className={styles.copies} aria-label="复制文案">
        <CopyActionButton label="复制标题" onClick={() => onCopy('标题', result.titleOptions.join('\n'))} />
        <CopyActionButton label="复制正文" onClick={() => onCopy('正文', result.body)} />
        <CopyActionButton
          label="复制话题"
          onClick={() => onCopy('话题', hashtagTopics(result.topics).join(' '))}
        />
        <CopyActionButton
          label="复制全部"
          onClick={() => onCopy('全部文案', formatContentCopyAll(result, kind === 'douyin'))}
        />
        <span role="status">
          {copyNotice.text && <StatusChip bare label={copyNotice.text} tone={copyNotice.tone} />}
        </span>
      </fieldset>
      <p className={fields.note}>文案草稿 · 发布前请人工审核</p>
      {otherTitles.length > 0 && (
        <div className={styles.titles}>
          <b>备用{COPY_RESULT_LABELS[kind].titles}</b>
          <p>{otherTitles.join('\n')}</p>
        </div>
      )}
    </>
  );
}

interface SuggestionListProps {
  title: string;
  items: readonly string[];
  emptyText: string;
  look: 'chips' | 'lines' | 'risks';
}

function SuggestionList({ title, items, emptyText, look }: SuggestionListProps) {
  return (
    <div className={styles.suggestions}>
      <b>{title}</b>
      {items.length === 0 ? (
        <p className={fields.note}>{emptyText}</p>
      ) : (
        <ul className={styles[look]}>
          {[...new Set(items)].map((item) => (
            <li key={item}>{item}</li>
          ))}
        </ul>
      )}
    </div>
  );
}
