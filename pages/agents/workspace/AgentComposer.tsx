import { ArrowUp, ChevronDown, Paperclip, X } from 'lucide-react';
import { type KeyboardEvent, type Ref, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { createStore } from 'zustand/vanilla';
import { imageModelDisplayName } from '../../../contracts/values/imageModels';
import { type AccountSession, imageRemainingBalance, videoRemainingBalance } from '../../api/AccountSession';
import { accountWide } from '../../base/accountScope';
import { isStrayKey, notePress, tellIgnored } from '../../base/pressSeries';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import { onFirstClick } from '../../ui/onFirstClick';
import { StatusLine } from '../../ui/StatusLine';
import { useFileDrop } from '../../ui/useFileDrop';
import { useHandler } from '../../ui/useHandler';
import { selectedAssets } from '../conversation/AgentConversation';
import { activeConversation } from '../conversation/AgentWorkspaceState';
import { AgentAssetThumb } from './AgentAssetThumb';
import styles from './AgentComposer.module.css';
import type { PanelProps } from './AgentWorkspaceView';

export interface ComposerHandle {
  /** With a text, it replaces what was typed. */
  focus(text?: string): void;
}

/** The balance after the last charge, until the account names others, as after a recharge. */
function latestBalance(charged: string, session: AccountSession | undefined) {
  const balances = [imageRemainingBalance(session), videoRemainingBalance(session)];
  return balances.some((balance) => Number(balance) === Number(charged)) ? charged : (balances[0] ?? charged);
}

type Texts = Readonly<Record<string, string>>;

/** Each conversation keeps its own text, also when the login ends. */
const typedTexts = accountWide(() => createStore<Texts>(() => ({})));

/** Two messages that were typed apart don't become one sentence. */
const joined = (first = '', second = '') => [first, second].filter(Boolean).join('\n');

/** What was typed while none was open belongs to the next one. */
const textOf = (owner: string, all: Texts) => joined(all[owner], owner && all['']);

const withoutSent = (typed: string, sent: string): string =>
  `${typed.trim()}\n`.startsWith(`${sent}\n`) ? typed.trim().slice(sent.length).trim() : typed;

interface AgentComposerProps extends PanelProps {
  ref: Ref<ComposerHandle>;
  onAddMaterial(): void;
  /** Gets what is dropped or pasted here. */
  onFiles(files: File[]): void;
}

export function AgentComposer(props: AgentComposerProps) {
  const { state, session, isPreview, ref, onAddMaterial, onFiles } = props;
  const { activeId, error, uploading, balance, model, isOpen } = useSelector(state, (view) => {
    const { activeId, error, uploading, balance, planning, ready, availableModels } = view;
    const model = activeConversation(view)?.settings.model ?? '';
    const isOffered = isPreview ? availableModels.includes(model) : ready;
    return {
      activeId,
      error,
      uploading,
      balance,
      model,
      isOpen: !!model && isOffered && !planning && uploading !== activeId,
    };
  });
  const selected = useSelector(state, (view) => {
    const conversation = activeConversation(view);
    return conversation ? selectedAssets(conversation) : [];
  });
  const [typed] = useState(typedTexts);
  const text = textOf(activeId, useSelector(typed));
  const changeText = useHandler((owner: string, change: (typed: string) => string) =>
    typed.setState((all) => ({ [owner]: change(all[owner] ?? '') })),
  );
  const setText = (value: string) => typed.setState({ '': '', [activeId]: value });
  useLayoutEffect(() => {
    if (activeId) typed.setState((all) => ({ '': '', [activeId]: textOf(activeId, all) }));
  }, [activeId, typed]);
  // A message that came back after a lost reply leaves the box once it is found, so that it isn't paid for again.
  const arrived = useSelector(state, (view) => view.arrived);
  useLayoutEffect(() => {
    if (arrived) changeText(arrived.conversationId, (typed) => withoutSent(typed, arrived.text));
  }, [arrived, changeText]);
  const box = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => ({
    focus(given) {
      if (given) setText(given);
      box.current?.focus();
    },
  }));
  const drop = useFileDrop(onFiles, uploading !== '');
  const canSend = isOpen && text.trim() !== '';

  async function send() {
    if (!canSend) return;
    setText('');
    const isSent = await state.send(text);
    if (!isSent) changeText(activeId, (typed) => joined(text.trim(), typed));
  }

  function sendOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // The press that has put a text here may be repeated, or held.
    if (event.repeat) return;
    if (isStrayKey(event)) tellIgnored(event.currentTarget);
    else void send();
  }

  const deselect = (assetId: string) =>
    state.patch({ selectedAssetIds: selected.map(({ id }) => id).filter((id) => id !== assetId) });

  return (
    <div className={classNames(styles.composer, drop.over && styles.over)} {...drop.target}>
      <StatusLine message={error} className={styles.error} />
      <div className={styles.box}>
        {selected.length > 0 && (
          <ul className={styles.chips}>
            {selected.map((asset) => (
              <li key={asset.id}>
                <AgentAssetThumb asset={asset} />
                <span>{asset.name}</span>
                <button
                  type="button"
                  aria-label={`取消引用 ${asset.name}`}
                  onClick={onFirstClick(() => deselect(asset.id))}
                >
                  <X size={12} aria-hidden />
                </button>
              </li>
            ))}
          </ul>
        )}
        <textarea
          ref={box}
          aria-label="给 Agent 的消息"
          placeholder="描述你的想法，或接着说：保持人物，把背景换成室内…"
          maxLength={5000}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
          onKeyDown={sendOnEnter}
        />
        <div className={styles.actions}>
          <Button
            look="quiet"
            size="small"
            icon={Paperclip}
            busy={uploading !== ''}
            busyText="正在添加…"
            onClick={onAddMaterial}
          >
            添加素材
          </Button>
          <span className={styles.model}>
            {model && imageModelDisplayName(model)}
            {model && <ChevronDown size={12} aria-hidden />}
          </span>
          <IconButton
            look="strong"
            icon={ArrowUp}
            label="发送消息"
            disabled={!canSend}
            onClickCapture={notePress}
            onClick={send}
          />
        </div>
      </div>
      <p className={styles.hint}>
        Enter 发送 · Shift + Enter 换行{!isPreview && ' · 生成任务按现有规则扣点'}
        {balance !== undefined && ` · 余额 ${latestBalance(balance, session)}`}
      </p>
    </div>
  );
}
