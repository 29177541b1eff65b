/*
 * Puts a short text summary of a node on the clipboard and tells the user how it went. The node is
 * looked up by id when the command runs, so one deleted meanwhile gives a notice instead.
 */
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoutes } from '../../../contracts/canvas/CanvasModelRoutes';
import { copyText } from '../../ui/copyText';
import { isAudioNode, NODE_KIND_LABELS, nodeText } from '../document/canvasNodes';
import type { Editor } from '../editor/createEditor';
import { modelsForNode } from '../models/modelRoutes';

export async function copyNodeInfo({ document, notify }: Editor, nodeId: string) {
  const node = document.findNode(nodeId);
  if (!node) return notify('节点已不存在，请重试');
  const outcome = await copyText(nodeInfoText(node, document.getState().models));
  notify(outcome === 'copied' ? '节点信息已复制' : '复制失败，请检查剪贴板权限');
}

function nodeInfoText(node: CanvasNode, routes: CanvasModelRoutes | null): string {
  // No match leaves the model undefined, and its line is then dropped.
  const model = modelsForNode(node, routes).find(({ key }) => key === node.editor_state.logical_model_key);
  const lines = [
    ['# ', node.title],
    ['类型：', isAudioNode(node) ? '音频' : NODE_KIND_LABELS[node.type]],
    ['模型：', model?.display_name],
    node.type === 'markdown' ? ['正文：', nodeText(node)] : ['创作要求：', node.editor_state.message],
  ];
  // A label without a value is left out, so an image node with neither model nor message yields
  // just its title and type.
  return lines
    .filter(([, value]) => value?.trim())
    .map((line) => line.join(''))
    .join('\n');
}
