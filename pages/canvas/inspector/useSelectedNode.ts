import { useMemo } from 'react';
import type { CanvasEditorState, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { useSelector } from '../../base/useSelector';
import { isNodeBusy, referenceNodesOf } from '../document/canvasNodes';
import { canvasErrorMessage } from '../document/canvasProtocol';
import { keyframeSetOf } from '../document/keyframeSets';
import { useEditor } from '../editor/useEditor';
import { modelsForNode } from '../models/modelRoutes';
import { isConcatNode } from '../video/concatParams';
import type { NodeDrafts } from './createNodeDrafts';
import { nodeRequest, referenceImagesFrom, settingsForModel } from './nodeRequest';

/** `recovering`: the outcome of the last request is open, so the node can be neither stopped nor started. */
export type RunPhase = 'idle' | 'submitting' | 'running' | 'recovering';

/** The request, the run phase and the generation commands of one node. */
export function useSelectedNode(node: CanvasNode, drafts: NodeDrafts) {
  const { document, notify, state: editorState } = useEditor();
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
  const sources = useMemo(() => referenceNodesOf(id, { nodes, edges }), [id, nodes, edges]);
  const request = nodeRequest({ node, models: modelsForNode(node, routes), sources, draft, linkedImageIds });
  const attached = draft?.images ?? [];
  const derivativeActions = routes?.derivatives?.actions ?? {};
  const derivative = node.editor_state.canvas_derivative_spec;

  function phaseOf(): RunPhase {
    if (isRecovering) return 'recovering';
    if (node.active_run) return 'running';
    return isSubmitting || isNodeBusy(node) ? 'submitting' : 'idle';
  }
  const phase = phaseOf();
  const isReady = derivative
    ? derivativeActions[derivative.action]?.available === true
    : !request.problem && !request.isPromptMissing;

  return {
    request,
    phase,
    derivativeActions,
    canRun: phase === 'idle' && isReady,

    run(): void {
      notify('');
      if (isConcatNode(node)) editorState.setState({ panel: 'concat' });
      else void (derivative ? document.runNode(id) : document.submitGeneration(id, request.form, attached));
    },
    cancel: () => void document.cancelRun(id),
    setPrompt: (prompt: string) => drafts.update(id, { prompt }),
    setSettings: (settings: CanvasEditorState) => drafts.update(id, { settings }),

    /** Unlike the inspector's choice, the toolbar's is saved at once. */
    pickModel(key: string): void {
      if (isSubmitting || !request.models.some((model) => model.key === key)) return;
      const settings = settingsForModel(request, key);
      drafts.update(id, { settings });
      void document.patchNode(id, { editor_state: settings });
    },

    addReferenceImages(files: readonly File[]): void {
      try {
        drafts.update(id, { images: [...attached, ...referenceImagesFrom(request, files)] });
      } catch (error) {
        notify(canvasErrorMessage(error));
      }
    },
    removeReferenceImage: (imageId: string) =>
      drafts.update(id, { images: attached.filter((image) => image.id !== imageId) }),
  };
}

export type SelectedNode = ReturnType<typeof useSelectedNode>;
