import { useMemo } from 'react';
import type { CanvasEditorState, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { generateNode } from '../commands/generateNode';
import { isNodeBusy, referenceNodesOf } from '../document/canvasNodes';
import { canvasErrorMessage } from '../document/canvasProtocol';
import { changedSettings, type NodeDraft } from '../document/createNodeDrafts';
import { keyframeSetOf } from '../document/keyframeSets';
import { useEditor } from '../editor/useEditor';
import { modelsForNode } from '../models/modelRoutes';
import { isConcatNode } from '../video/concatParams';
import { nodeRequest, referenceImagesFrom, settingsForModel } from './nodeRequest';

/** `recovering`: the node receives a file or its last request is open, so it can be neither stopped nor started. */
export type RunPhase = 'idle' | 'submitting' | 'running' | 'recovering';

/** The request, the run phase and the generation commands of one node. */
export function useSelectedNode(node: CanvasNode) {
  const editor = useEditor();
  const { concats, document, drafts, media, notify, state: editorState } = editor;
  const { id } = node;
  const { nodes, edges, routes, linkedImageIds, isSubmitting, isRecovering } = useSelector(
    document,
    (state) => {
      const set = keyframeSetOf(state.nodes, node).map((card) => card.node.id);
      return {
        nodes: state.nodes,
        edges: state.edges,
        routes: state.models,
        linkedImageIds: state.linkedReferenceImageIds[id],
        isSubmitting: state.submittingNodeIds.some((each) => set.includes(each)),
        isRecovering: state.recoveryNodeIds.some((each) => set.includes(each)),
      };
    },
  );
  const draft = useSelector(drafts, (all) => all[id]);
  const isUploading = useSelector(media, ({ uploadingNodeIds }) => uploadingNodeIds.includes(id));
  const sources = useMemo(() => referenceNodesOf(id, { nodes, edges }), [id, nodes, edges]);
  const request = nodeRequest({ node, models: modelsForNode(node, routes), sources, draft, linkedImageIds });
  const attached = draft?.images ?? [];
  const derivativeActions = routes?.derivatives?.actions ?? {};
  const derivative = node.editor_state.canvas_derivative_spec;

  function phaseOf(): RunPhase {
    if (isRecovering || isUploading) return 'recovering';
    if (node.active_run) return 'running';
    return isSubmitting || isNodeBusy(node) ? 'submitting' : 'idle';
  }

  /** What was refused before may fit now. */
  function change(changes: Pick<NodeDraft, 'settings' | 'images'>) {
    notify('');
    drafts.update(id, changes);
  }

  function setSettings(next: CanvasEditorState) {
    const settings = changedSettings(node.editor_state, next);
    change({ settings });
    return settings;
  }
  const phase = phaseOf();
  const isReady = derivative
    ? derivativeActions[derivative.action]?.available === true
    : !request.problem && !request.isPromptMissing;

  return {
    request,
    phase,
    /** There is an instruction that hasn't been sent yet. */
    isWritten: draft?.prompt !== undefined,
    derivativeActions,
    canRun: phase === 'idle' && isReady,

    run(): void {
      notify('');
      if (isConcatNode(node)) {
        concats.open(id);
        editorState.setState({ panel: 'concat' });
      } else void generateNode(editor, id, request.form);
    },
    cancel: () => void document.cancelRun(id),
    setPrompt: (prompt: string) => drafts.update(id, { prompt }),
    setSettings,

    /** Unlike the inspector's choice, the toolbar's is saved at once. */
    async pickModel(key: string): Promise<void> {
      if (isSubmitting || !request.models.some((model) => model.key === key)) return;
      const editor_state = settingsForModel(request, key);
      const settings = setSettings(editor_state);
      if (await document.patchNode(id, { editor_state })) drafts.settle(id, { settings });
    },

    addReferenceImages(files: readonly File[]): void {
      try {
        change({ images: [...attached, ...referenceImagesFrom(request, files)] });
      } catch (error) {
        notify(canvasErrorMessage(error));
      }
    },
    removeReferenceImage: (imageId: string) =>
      change({ images: attached.filter((image) => image.id !== imageId) }),
  };
}

export type SelectedNode = ReturnType<typeof useSelectedNode>;
