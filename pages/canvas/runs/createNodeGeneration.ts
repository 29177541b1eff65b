import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { type BusinessMode, wireBusinessMode } from '../../../contracts/values/businessMode';
import { isRetiredVideoModel } from '../../../contracts/video/videoCapabilities';
import { surroundings } from '../../base/surroundings';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import type { CanvasReplica } from '../document/CanvasReplica';
import { referenceNodesOf } from '../document/canvasNodes';
import type { CanvasEdits } from '../document/createCanvasEdits';
import type { LayoutSaver } from '../document/createLayoutSaver';
import { keyframeSetOf } from '../document/keyframeSets';
import { buildRunEditorState } from '../models/buildRunEditorState';
import { type CanvasGenerationForm, formFromEditorState } from '../models/CanvasGenerationForm';
import { modelsForNode } from '../models/modelRoutes';
import { checkReferences } from './checkReferences';
import { createReferencePlacer } from './createReferencePlacer';
import type { NodeRuns } from './NodeRuns';

interface GenerationParts {
  replica: CanvasReplica;
  layout: LayoutSaver;
  edits: CanvasEdits;
  runs: NodeRuns;
  options: { businessMode?: BusinessMode };
}

function refuseRetiredModel(node: CanvasNode, modelKey: string | undefined): void {
  if (node.type === 'video' && isRetiredVideoModel(modelKey))
    throw new UserRefusal('该视频模型已下线，历史结果仍可查看');
}

/** The two ways to start a node: as it is stored, or with new settings and reference images. */
export function createNodeGeneration({ replica, layout, edits, runs, options }: GenerationParts) {
  const references = createReferencePlacer(replica, layout, edits);

  function inputsOf(node: CanvasNode) {
    const state = replica.getState();
    return { models: modelsForNode(node, state.models), sources: referenceNodesOf(node.id, state) };
  }

  /** Gives the cards of an earlier version their places, by which they receive their pictures. */
  async function storeSet(node: CanvasNode): Promise<boolean> {
    const set = keyframeSetOf(replica.getState().nodes, node);
    if (set.length === 1 || node.editor_state.canvas_derivative_set) return true;
    const id = surroundings.randomUuid();
    const patches = set.map(({ index, node: { id: nodeId, editor_state } }) =>
      edits.patchNode(nodeId, { editor_state: { ...editor_state, canvas_derivative_set: { id, index } } }),
    );
    return (await Promise.all(patches)).every(Boolean);
  }

  return {
    runNode: (nodeId: string) =>
      runs.start(nodeId, '当前节点暂不可生成', async (node) => {
        const state = node.editor_state;
        refuseRetiredModel(node, state.logical_model_key);
        if (state.canvas_derivative_spec) return storeSet(node);
        const { models, sources } = inputsOf(node);
        buildRunEditorState(node, models, formFromEditorState(state, state.message ?? ''), sources);
        return true;
      }),

    /**
     * `onSaved` is called once the request is stored with the node, whatever becomes of its run. `linkedTexts` tell
     * whether the texts that it uses are stored.
     */
    submitGeneration: (
      nodeId: string,
      form: CanvasGenerationForm,
      images: readonly ComposerImageRef[] = [],
      onSaved = () => {},
      linkedTexts: Promise<boolean[]> = Promise.resolve([]),
    ) =>
      runs.start(nodeId, '生成准备失败，尚未提交任务', async (node) => {
        if (!(await linkedTexts).every(Boolean)) throw new UserRefusal('连接的文本尚未保存，请稍后再生成');
        refuseRetiredModel(node, form.model);
        const { models, sources } = inputsOf(node);
        const linkedIds = replica.getState().linkedReferenceImageIds[nodeId] ?? [];
        const unlinked = images.filter(({ id }) => !linkedIds.includes(id));
        const editor_state = {
          ...buildRunEditorState(node, models, form, sources, unlinked.length),
          business_mode: wireBusinessMode(options.businessMode ?? node.editor_state.business_mode),
        };
        checkReferences({ form, sources, images });
        await references.place(node, images, form.model);
        if (!replica.isCurrent() || !(await layout.flushLayout())) return false;
        const isSaved = await edits.patchNode(nodeId, { editor_state });
        if (isSaved) onSaved();
        return isSaved;
      }),
  };
}
