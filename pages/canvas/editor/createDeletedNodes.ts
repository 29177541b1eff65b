import type { CanvasGroup, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { NodeDrafts } from '../document/createNodeDrafts';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import type { CanvasGroups } from '../store/createCanvasGroups';
import { createLateResults } from '../store/createLateResults';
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
  const lateResults = createLateResults(document);

  function currentId(id: string): string {
    const restoredId = restoredIds.get(id);
    return restoredId ? currentId(restoredId) : id;
  }

  async function restoreNode({ node }: DeletedNode): Promise<boolean> {
    const restored = await document.restoreNode({
      ...node,
      editor_state: withSourceIds(node.editor_state, currentId),
    });
    if (!restored) return false;
    deletedNodes.delete(node.id);
    restoredIds.set(node.id, restored.id);
    lateResults.expect(node, restored.id);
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

    async delete(id: string): Promise<boolean> {
      // Waits for the queue, which may hold the node's latest content.
      await document.flushLayout();
      const node = document.findNode(id);
      const formerGroups = groups.getState().groups.filter((group) => group.node_ids.includes(id));
      const isDeleted = await document.removeNode(id);
      if (node && isDeleted) {
        deletedNodes.set(id, { node, groups: formerGroups });
        lateResults.expect(node, null);
      }
      return isDeleted;
    },

    /** Restores those of the nodes that are deleted. False when one of them could not be stored again. */
    async restore(ids: readonly string[]): Promise<boolean> {
      const deleted = ids.flatMap((id) => deletedNodes.get(currentId(id)) ?? []);
      if (deleted.length === 0) return true;
      for (const node of deleted) if (!(await restoreNode(node))) return false;
      await renameSources();
      await rejoinGroups(deleted);
      return true;
    },
  };
}
