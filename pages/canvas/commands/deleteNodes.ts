import type { Editor } from '../editor/createEditor';

/** Answers false when the service has kept one of the nodes. */
export async function deleteNodes({ document, history, notify }: Editor, ids: readonly string[]) {
  const isDeleted = await history.deleteNodes(ids);
  if (isDeleted && document.isCurrent()) notify('已删除，Ctrl+Z 撤销');
  return isDeleted;
}
