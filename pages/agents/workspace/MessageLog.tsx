import { memo, useLayoutEffect, useRef } from 'react';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { Logo } from '../../ui/Logo';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusLine } from '../../ui/StatusLine';
import type { AgentMessage } from '../conversation/AgentConversation';
import {
  type AgentView,
  type AgentWorkspaceState,
  activeConversation,
} from '../conversation/AgentWorkspaceState';
import { isTurnFinished } from '../conversation/reduceTurnEvent';
import { AgentAssetThumb } from './AgentAssetThumb';
import { AgentToolCards } from './AgentToolCards';
import type { PanelProps } from './AgentWorkspaceView';
import styles from './MessageLog.module.css';

const STARTERS = ['帮我规划一组服装品牌图', '保持同一位模特，换上这件衣服', '延续上一次的风格，再做一版'];
const AUTHORS = { user: '你', tool: '生成记录', assistant: 'Vessa Agent' };
/** A reader this close to the end is following it. */
const FOLLOW_PX = 40;

interface MessageLogProps extends PanelProps {
  onReuse(assetId: string): void;
  onStarter(text: string): void;
}

export function MessageLog({ state, isPreview, onReuse, onStarter }: MessageLogProps) {
  const ids = useSelector(state, (view) => activeConversation(view)?.messages.map(({ id }) => id) ?? []);
  const runs = useSelector(state, (view) => activeConversation(view)?.runs ?? []);
  const planning = useSelector(state, (view) => view.planning);
  const log = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  const lastTop = useRef(0);

  useLayoutEffect(() => {
    const element = log.current;
    if (!element?.firstElementChild || (ids.length === 0 && !planning)) return;
    if (planning) isFollowing.current = true;
    const observer = new ResizeObserver(() => {
      if (isFollowing.current) element.scrollTop = element.scrollHeight;
    });
    observer.observe(element);
    observer.observe(element.firstElementChild);
    return () => observer.disconnect();
  }, [ids.length, planning]);

  function trackReader({ scrollTop, scrollHeight, clientHeight }: HTMLElement) {
    // Growing content also leaves a distance to the end; only scrolling up ends the following.
    if (scrollHeight - scrollTop - clientHeight < FOLLOW_PX) isFollowing.current = true;
    else if (scrollTop < lastTop.current) isFollowing.current = false;
    lastTop.current = scrollTop;
  }

  return (
    <div
      ref={log}
      role="log"
      aria-label="对话消息"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
      tabIndex={0}
      className={styles.log}
      onScroll={(event) => trackReader(event.currentTarget)}
    >
      <div className={styles.messages}>
        {ids.length === 0 && <Welcome isPreview={isPreview} onStarter={onStarter} />}
        {ids.map((id) => (
          <Message key={id} id={id} state={state} onReuse={onReuse} />
        ))}
        {runs
          .filter((run) => run.state !== 'completed')
          .map((run) => (
            <p key={run.id} className={styles.run}>
              <b>{run.state === 'failed' ? '生成未完成' : '生成任务'}</b>{' '}
              {run.error || '任务处理中，可以继续聊天。'} <RechargeLink reason={run.reason} />
            </p>
          ))}
        {planning && <StatusLine tone="working" message="正在结合这段对话整理…" />}
      </div>
    </div>
  );
}

function Welcome({ isPreview, onStarter }: Pick<MessageLogProps, 'isPreview' | 'onStarter'>) {
  return (
    <div className={styles.welcome}>
      <Logo size={32} />
      <small>从一个想法开始，接着创作</small>
      <h3>这次，我们做点什么？</h3>
      <p>
        告诉我你的想法，或先放入图片和视频。
        <br />
        你的要求、素材和每一步结果，都会留在这段对话里。
      </p>
      <div className={styles.starters}>
        {STARTERS.map((text) => (
          <Button key={text} onClick={() => onStarter(text)}>
            {text}
          </Button>
        ))}
      </div>
      <small>
        {isPreview
          ? '交互预览：创作对话 · 图片生成 · 基于图片继续修改'
          : '创作对话 · 图片与视频 · 延续素材继续创作'}
      </small>
    </div>
  );
}

interface MessageProps {
  id: string;
  state: AgentWorkspaceState;
  onReuse(assetId: string): void;
}

/** Looks entries up in a list that is replaced when it changes, as the store's lists are. */
function indexBy<List extends object, Entry>(entriesOf: (list: List) => [key: string, entry: Entry][]) {
  const indexes = new WeakMap<List, Map<string, Entry>>();
  return (list: List, key: string): Entry | undefined => {
    const index = indexes.get(list) ?? new Map(entriesOf(list));
    indexes.set(list, index);
    return index.get(key);
  };
}

const messageById = indexBy((messages: AgentMessage[]) => messages.map((message) => [message.id, message]));
const turnIdOfMessage = indexBy((turns: AgentView['turns']) =>
  Object.values(turns).map(({ id, messageId = '' }) => [messageId, id]),
);

/** Subscribes by itself, so that a streamed word renders no other message. */
const Message = memo(function Message({ id, state, onReuse }: MessageProps) {
  const own = (view: AgentView) => messageById(activeConversation(view)?.messages ?? [], id);
  const role = useSelector(state, (view) => own(view)?.role ?? 'user');
  const content = useSelector(state, (view) => own(view)?.content ?? '');
  const assets = useSelector(state, (view) =>
    (own(view)?.assetIds ?? []).flatMap(
      (assetId) => activeConversation(view)?.assets.find((asset) => asset.id === assetId) ?? [],
    ),
  );
  const turnId = useSelector(state, ({ turns }) => turnIdOfMessage(turns, id));
  const isGrowing = useSelector(state, ({ turns }) => {
    const turn = turns[turnId ?? ''];
    return turn !== undefined && !isTurnFinished(turn);
  });
  return (
    // Read aloud once, when it is complete.
    <article className={role === 'user' ? styles.mine : undefined} aria-busy={isGrowing || undefined}>
      <p className={styles.author}>
        {role === 'assistant' && <Logo size={16} />}
        {AUTHORS[role]}
      </p>
      <div className={styles.body}>
        <p className={styles.text}>
          {role === 'tool' ? content : content.replace(/\n引用素材：[^\n]*$/, '')}
        </p>
        {assets.length > 0 && (
          <div className={styles.assets}>
            {assets.map((asset) => (
              <button
                key={asset.id}
                type="button"
                title={`继续使用：${asset.name}`}
                onClick={() => onReuse(asset.id)}
              >
                <AgentAssetThumb asset={asset} />
                <span>
                  {asset.name}
                  <small>点击继续使用</small>
                </span>
              </button>
            ))}
          </div>
        )}
        {turnId && <AgentToolCards turnId={turnId} state={state} onReuse={onReuse} />}
      </div>
    </article>
  );
});
