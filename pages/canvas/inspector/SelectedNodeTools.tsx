import { useRef, useState } from 'react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { AccountSession } from '../../api/AccountSession';
import { useSelector } from '../../base/useSelector';
import { DirectorConsole } from '../../video/DirectorConsole';
import { NodeAnchor } from '../board/NodeAnchor';
import { isVisualNode, needsMedia, nodeText } from '../document/canvasNodes';
import { isPlaceholderId } from '../document/canvasProtocol';
import { useEditor } from '../editor/useEditor';
import { BottomComposer } from './BottomComposer';
import { ModelPicker } from './ModelPicker';
import { NodeInspector } from './NodeInspector';
import { NodeToolbar } from './NodeToolbar';
import { SourcePanel } from './SourcePanel';
import { useSelectedNode } from './useSelectedNode';
import type { OpenVideoTools } from './VideoActions';

export interface SelectedNodeToolsProps {
  session?: AccountSession;
  onOpenVideoTools?: OpenVideoTools;
}

/** The toolbar, inspector and composer of the selected node, once the service has stored it. */
export function SelectedNodeTools(props: SelectedNodeToolsProps) {
  const { document } = useEditor();
  const node = useSelector(document, ({ selectedId }) => document.findNode(selectedId));
  return node && !isPlaceholderId(node.id) ? <NodeTools key={node.id} node={node} {...props} /> : null;
}

function NodeTools({ node, session, onOpenVideoTools }: SelectedNodeToolsProps & { node: CanvasNode }) {
  const { media } = useEditor();
  const selected = useSelectedNode(node);
  const [inspectorChosenFor, chooseInspectorFor] = useState<'review' | 'writing'>();
  const [isDirectorOpen, setDirectorOpen] = useState(false);
  const panelStart = useRef<HTMLDivElement>(null);
  const canGenerate = isVisualNode(node) && !node.editor_state.canvas_derivative_spec;
  const showsSourcePanel =
    needsMedia(node) && !inspectorChosenFor && !selected.isWritten && selected.phase === 'idle';

  return (
    <>
      <NodeAnchor
        nodeId={node.id}
        toolbar={
          <NodeToolbar
            selected={selected}
            modelPicker={
              <ModelPicker
                selected={selected}
                anchor={panelStart}
                onOpen={() => chooseInspectorFor('review')}
              />
            }
            scriptAssistActive={isDirectorOpen}
            scriptAssistDisabledReason={
              (!session && '请先登录后使用智能编导') ||
              (canGenerate ? '' : '这个视频由视频处理得到，没有生成指令')
            }
            onToggleScriptAssist={() => setDirectorOpen(!isDirectorOpen)}
            onOpenVideoTools={onOpenVideoTools}
          />
        }
        panel={
          <>
            <div ref={panelStart} />
            {canGenerate && showsSourcePanel && (
              <SourcePanel
                isVideo={node.type === 'video'}
                onUpload={() => media.openLocalPicker(node.id)}
                onPickAsset={() => media.openAssetPicker(node.id)}
                onGenerate={() => chooseInspectorFor('writing')}
              />
            )}
            {canGenerate && !showsSourcePanel && (
              <NodeInspector selected={selected} startsWriting={inspectorChosenFor === 'writing'} />
            )}
          </>
        }
      />
      {canGenerate && !showsSourcePanel && <BottomComposer selected={selected} />}
      {isDirectorOpen && (
        <DirectorConsole
          open
          initialPrompt={nodeText(node).slice(0, 500) || selected.request.form.prompt}
          initialImageRefs={[]}
          durationSeconds={15}
          aspectRatio="16:9"
          resolution="1080p"
          initialGenerateAudio={false}
          onClose={() => setDirectorOpen(false)}
          onApply={selected.setPrompt}
        />
      )}
    </>
  );
}
