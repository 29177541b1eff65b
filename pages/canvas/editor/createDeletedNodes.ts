import type { CanvasGroup, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { NodeDrafts } from '../document/createNodeDrafts';
import { keyframeSetOf } from '../document/keyframeSets';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import type { CanvasGroups } from '../store/createCanvasGroups';
import { withSourceIds } from '../video/derivativeSpec';

export interface DeletedNodesContext {
  document: CanvasDocumentStore;
  groups: CanvasGroups;
  drafts: NodeDrafts;
}

interface DeletedNode {
  node: CanvasNode;
  groups: readonly CanvasGroup[];
}

/**
 * The nodes that the user has deleted. They can be restored, but only under a new id, so everything that names a node
 * is renamed with it.
 */
export function createDeletedNodes({ document, groups, drafts }: DeletedNodesContext) {
  const deletedNodes = new Map<string, DeletedNode>();
  /** By the id of a deleted node: the id under which it was restored. */
  const restoredIds = new Map<string, string>();
  /** Not yet back in their groups: a failure can part the nodes of one step. */
  const ungrouped: DeletedNode[] = [];

  function currentId(id: string): string {
    const storedId = document.resolveId(id);
    const restoredId = restoredIds.get(storedId);
    return restoredId ? currentId(restoredId) : storedId;
  }

  /** Another card of the same set, which a run of the deleted one fills too. */
  const siblingOf = (deleted: CanvasNode): CanvasNode | undefined => {
    const others = document.getState().nodes.filter(({ id }) => id !== deleted.id);
    return keyframeSetOf([...others, deleted], deleted).find(({ node }) => node !== deleted)?.node;
  };

  async function restoreNode(deleted: DeletedNode): Promise<boolean> {
    const { node } = deleted;
    // The run of a deleted card goes on, and its result belongs to the restored one.
    const awaitedRun = (!siblingOf(node) && node.active_run) || undefined;
    const restored = await document.restoreNode({
      ...node,
      editor_state: { ...withSourceIds(node.editor_state, currentId), canvas_awaited_run: awaitedRun },
    });
    if (!restored) return false;
    deletedNodes.delete(node.id);
    restoredIds.set(node.id, restored.id);
    ungrouped.push(deleted);
    if (awaitedRun) void document.recoverGeneration(restored.id);
    drafts.move(node.id, restored.id);
    return true;
  }

  async function rejoinGroups(restored: readonly DeletedNode[]): Promise<void> {
    const members = new Map<string, { group: CanvasGroup; ids: string[] }>();
    for (const { node, groups: formerGroups } of restored)
      for (const group of formerGroups) {
        const ids = [...(members.get(group.id)?.ids ?? []), currentId(node.id)];
        members.set(group.id, { group, ids });
      }
    for (const { group, ids } of members.values()) await groups.rejoin(group, ids);
  }

  async function renameSources(): Promise<void> {
    for (const { id, editor_state } of document.getState().nodes) {
      const renamed = withSourceIds(editor_state, currentId);
      if (renamed !== editor_state) await document.patchNode(id, { editor_state: renamed });
    }
  }

  return {
    currentId,

    async delete(listedId: string): Promise<boolean> {
      // Waits for the queue, which may hold the node's latest content.
      await document.flushLayout();
      const id = document.resolveId(listedId);
      const node = document.findNode(id);
      const formerGroups = groups.getState().groups.filter((group) => group.node_ids.includes(id));
      // Noted first: a request that fails may have been carried out all the same.
      if (node) deletedNodes.set(id, { node, groups: formerGroups });
      const sibling = node?.active_run && siblingOf(node);
      if (sibling)
        await document.patchNode(sibling.id, {
          editor_state: { ...sibling.editor_state, canvas_awaited_run: node.active_run ?? undefined },
        });
      return document.removeNode(id);
    },

    /** Restores those of the nodes that are deleted. False when one of them could not be stored again. */
    async restore(ids: readonly string[]): Promise<boolean> {
      const noted = ids.flatMap((id) => deletedNodes.get(currentId(id)) ?? []);
      if (noted.length === 0) return true;
      // After a failure this loads the canvas, which tells what was deleted.
      await document.flushLayout();
      if (document.getState().error) return false;
      const deleted = noted.filter(({ node }) => !document.findNode(node.id));
      for (const node of deleted) if (!(await restoreNode(node))) return false;
      await renameSources();
      await rejoinGroups(ungrouped.splice(0));
      return true;
    },
  };
}
