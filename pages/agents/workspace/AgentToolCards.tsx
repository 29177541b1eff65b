import { Check, Square, X } from 'lucide-react';
import { memo } from 'react';
import { safeUserMessage } from '../../../contracts/errors/safeUserMessage';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { MediaPlayer } from '../../ui/MediaPlayer';
import { Picture } from '../../ui/Picture';
import { ProgressBar } from '../../ui/ProgressBar';
import { RechargeLink } from '../../ui/RechargeLink';
import { Ring } from '../../ui/Ring';
import type { Message } from '../../ui/Tone';
import type { AgentWorkspaceState } from '../conversation/AgentWorkspaceState';
import { type AgentToolCall, isTurnFinished } from '../conversation/reduceTurnEvent';
import { toolResultMedia } from '../conversation/toolResultMedia';
import styles from './AgentToolCards.module.css';

const AGENT_TOOL_LABELS = new Map(
  Object.entries({
    asset_search: '查找素材',
    image_generate: '生成图片',
    video_generate: '生成视频',
    video_trim: '裁剪视频',
    outfit_prepare: '准备换装配对',
    outfit_generate: '换装生成',
    canvas_create_node: '放入画布',
  }),
);

const AGENT_STATUS_LABELS: Record<string, string> = {
  running: '正在处理',
  queued: '等待上一轮完成',
  done: '已完成',
  succeeded: '已完成',
  failed: '未完成',
  awaiting_local: '等待本地执行',
  awaiting_upstream: '生成处理中',
  stopped: '已停止后续步骤',
  max_rounds: '已达到执行上限',
};

const ENDINGS = new Map(
  Object.entries({
    stopped: '已停止后续步骤，已经受理的生成任务仍按原任务状态处理。',
    failed: '本轮未完成，已有记录已保留。可以检查步骤结果或补充要求后继续。',
    max_rounds: '本轮已达到执行上限，已有结果已保留，可以发送新消息继续。',
  }),
);

interface AgentToolCardsProps {
  state: AgentWorkspaceState;
  turnId: string;
  onReuse(assetId: string): void;
}

export const AgentToolCards = memo(function AgentToolCards({ state, turnId, onReuse }: AgentToolCardsProps) {
  const turn = useSelector(state, ({ turns }) => {
    const { tools = [], status = '', reason } = turns[turnId] ?? {};
    return { tools, status, reason };
  });
  const { tools, status } = turn;
  const saves = useSelector(state, (view) => tools.map(({ callId }) => view.saves[callId]));
  const isFinished = isTurnFinished(turn);
  return (
    <>
      {tools.length > 0 && (
        <ul className={styles.tools}>
          {tools.map((tool, index) => (
            <ToolCard
              key={tool.callId}
              tool={tool}
              save={saves[index]}
              isTurnOver={isFinished}
              onReuse={onReuse}
            />
          ))}
        </ul>
      )}
      {!isFinished && (
        <div className={styles.turn}>
          {AGENT_STATUS_LABELS[status] ?? '正在回复'} · 可以继续发送消息
          <Button size="small" icon={Square} onClick={() => void state.stop?.(turnId)}>
            停止后续步骤
          </Button>
        </div>
      )}
      {ENDINGS.has(status) && (
        <p role={status === 'failed' ? 'alert' : undefined} className={styles.turn}>
          {ENDINGS.get(status)}
        </p>
      )}
    </>
  );
});

function toolLines({ name, status, note, result = {} }: AgentToolCall): string[] {
  const { total, warnings } = result;
  const count = (key: string) => Number(result[key]) || 0;
  const lines = [note ?? ''];
  if (!note && status === 'awaiting_local') lines.push('正在等待本机完成这一步，完成后会自动继续。');
  if (typeof total === 'number' && name === 'outfit_prepare') {
    lines.push(`已准备 ${total} 张换装计划，生成结果会逐项显示。`);
  }
  if (typeof total === 'number' && name === 'outfit_generate') {
    const notStarted = count('not_started') > 0 ? ` · 尚未提交 ${count('not_started')} 张` : '';
    lines.push(`共 ${total} 张 · 已完成 ${count('completed')} 张 · 失败 ${count('failed')} 张${notStarted}`);
  }
  const texts = Array.isArray(warnings) ? warnings.filter((text) => typeof text === 'string') : [];
  return [...new Set([...lines, ...texts.map((text) => safeUserMessage(text, ''))])].filter(Boolean);
}

interface ToolCardProps extends Pick<AgentToolCardsProps, 'onReuse'> {
  tool: AgentToolCall;
  save: Message | undefined;
  isTurnOver: boolean;
}

function ToolCard({ tool, save, isTurnOver, onReuse }: ToolCardProps) {
  const { name, percent, error } = tool;
  const hasEnded = tool.status === 'done' || tool.status === 'failed';
  // No further event comes for a turn that is over, so its open step must not spin for ever.
  const status = isTurnOver && !hasEnded ? 'stopped' : tool.status;
  const Mark = { done: Check, failed: X, stopped: Square }[status];
  const media = toolResultMedia(tool);
  return (
    <li className={styles.tool} data-status={status}>
      <div className={styles.title}>
        <span className={styles.mark}>{Mark ? <Mark size={16} aria-hidden /> : <Ring />}</span>
        <b>{AGENT_TOOL_LABELS.get(name) ?? '创作步骤'}</b>
        <small className={styles.status}>{AGENT_STATUS_LABELS[status] ?? '正在处理'}</small>
      </div>
      {toolLines({ ...tool, status, note: status === 'stopped' ? '' : tool.note }).map((line) => (
        <p key={line}>{line}</p>
      ))}
      {error && (
        <p role="alert" className={styles.error}>
          {error}{' '}
          <RechargeLink reason={tool.errorReason} wallet={name === 'video_generate' ? 'video' : 'image'} />
        </p>
      )}
      {save && (
        <p role="status" className={save.tone === 'error' ? styles.error : undefined}>
          {save.text}
        </p>
      )}
      {percent !== undefined && !Mark && <ProgressBar label="步骤进度" value={percent} />}
      {media.length > 0 && (
        <div className={styles.media}>
          {media.map(({ id, name: label, kind, url }) =>
            kind === 'video' ? (
              <div key={id + url} className={styles.video}>
                <MediaPlayer kind="video" src={url} label={label} />
                <Button size="small" tooltip="继续使用这段视频" disabled={!id} onClick={() => onReuse(id)}>
                  继续使用
                </Button>
              </div>
            ) : (
              <button
                key={id + url}
                type="button"
                title="继续使用这张图片"
                className={styles.image}
                disabled={!id}
                onClick={() => onReuse(id)}
              >
                <Picture src={url} alt="" ratio="3 / 4" lazy />
                <span>{label}</span>
                <small>继续使用</small>
              </button>
            ),
          )}
        </div>
      )}
    </li>
  );
}
