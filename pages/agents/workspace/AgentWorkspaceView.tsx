import { PanelLeft, SlidersHorizontal } from 'lucide-react';
import { useRef, useState } from 'react';
import type { AccountSession } from '../../api/AccountSession';
import { useSelector } from '../../base/useSelector';
import { MediaSourcePicker } from '../../library/MediaSourcePicker';
import { FileChooser } from '../../ui/FileChooser';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { IconButton } from '../../ui/IconButton';
import { useHandler } from '../../ui/useHandler';
import { type AgentWorkspaceState, activeConversation } from '../conversation/AgentWorkspaceState';
import { AGENT_IMAGE_ACCEPT, AGENT_UPLOAD_ACCEPT } from '../conversation/agentAssets';
import { AgentComposer, type ComposerHandle } from './AgentComposer';
import styles from './AgentWorkspaceView.module.css';
import { ContextPanel } from './ContextPanel';
import { HistoryPanel } from './HistoryPanel';
import { MessageLog } from './MessageLog';

export interface PanelProps {
  state: AgentWorkspaceState;
  session?: AccountSession;
  isPreview: boolean;
}

/** Where the stylesheet lays the context panel over the conversation. */
const isNarrow = () => matchMedia('(max-width: 1120px)').matches;

export function AgentWorkspaceView(props: PanelProps) {
  const { state, isPreview } = props;
  const title = useSelector(state, (view) => activeConversation(view)?.title ?? '新的创作');
  const activeId = useSelector(state, (view) => view.activeId);
  const [overlay, setOverlay] = useState<'history' | 'context' | null>(null);
  const [isContextDocked, setContextDocked] = useState(true);
  const [isPicking, setPicking] = useState(false);
  const composer = useRef<ComposerHandle>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const contextToggle = useRef<HTMLButtonElement>(null);

  const toggle = (panel: typeof overlay) => setOverlay(overlay === panel ? null : panel);
  const toggleContext = () => (isNarrow() ? toggle('context') : setContextDocked(!isContextDocked));
  const addMaterial = () => (isPreview ? chooser.current?.click() : setPicking(true));
  /** One after the other, until one is refused, also if the user turns to another conversation meanwhile. */
  const addFiles = async (files: File[]) => {
    setPicking(false);
    for (const file of files) if (!(await state.addFile(file, activeId))) return;
  };
  const reuse = useHandler((assetId: string) => {
    state.patch({ selectedAssetIds: [assetId] });
    composer.current?.focus();
  });

  return (
    <div className={styles.workspace} data-overlay={overlay} data-docked={isContextDocked}>
      <HiddenHeading>Vessa Agent</HiddenHeading>
      <div className={styles.history}>
        <HistoryPanel {...props} onChosen={() => overlay === 'history' && setOverlay(null)} />
      </div>
      <div className={styles.talk}>
        <div className={styles.head}>
          <IconButton
            className={styles.historyToggle}
            icon={PanelLeft}
            label="打开对话历史"
            onClick={() => toggle('history')}
          />
          <div className={styles.title}>
            <h2>{title}</h2>
            <p>
              Agent 工作区 <span>{isPreview ? '预览版' : '流式创作'}</span>
            </p>
          </div>
          <IconButton
            ref={contextToggle}
            icon={SlidersHorizontal}
            label="素材与设置"
            onClick={toggleContext}
          />
        </div>
        {isPreview && (
          <p className={styles.notice}>
            交互预览 · 可体验连续对话和记忆保存；回复为演示，不会调用生成服务或扣点。
          </p>
        )}
        <MessageLog
          key={activeId}
          {...props}
          onReuse={reuse}
          onStarter={(text) => composer.current?.focus(text)}
        />
        <AgentComposer {...props} ref={composer} onAddMaterial={addMaterial} onFiles={addFiles} />
      </div>
      <div className={styles.context}>
        <ContextPanel
          state={state}
          onAddMaterial={addMaterial}
          onClose={() => {
            toggleContext();
            contextToggle.current?.focus();
          }}
        />
      </div>
      <FileChooser
        ref={chooser}
        accept={isPreview ? AGENT_IMAGE_ACCEPT : AGENT_UPLOAD_ACCEPT}
        onFiles={addFiles}
      />
      {isPicking && (
        <MediaSourcePicker
          accept={AGENT_UPLOAD_ACCEPT}
          onFiles={addFiles}
          onComputer={() => {
            setPicking(false);
            chooser.current?.click();
          }}
          onClose={() => setPicking(false)}
        />
      )}
    </div>
  );
}
