import type { PicturePlan } from '../drawing/PicturePlan';
import { fields, isRecord, text } from '../http/read';
import type { Account } from '../state/Accounts';
import type { ServiceState } from '../state/ServiceState';
import { videoFile } from '../video/videoFile';
import { addCanvas, type CanvasNode, type Fields } from './Canvas';
import { addEdge, addNode } from './placeOnCanvas';

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** A picture in the card's shape, or a video of four seconds, that shows the product of the prompt. */
function drawnPayload(
  state: ServiceState,
  owner: Account,
  { type, size }: CanvasNode,
  prompt: string,
): Fields {
  const plan: PicturePlan = {
    width: size.width * 2,
    height: size.height * 2,
    format: 'jpeg',
    prompt,
    number: 1,
    workflow: 'poster',
    grid: null,
  };
  const url =
    type === 'video'
      ? state.files.promiseFile(owner, videoFile({ prompt, ratio: '16:9', seconds: 4 }))
      : state.files.promise(owner, plan);
  const asset = state.uploads.addAsset({ owner, kind: type, url, name: prompt, type: '', size: 0 });
  return {
    type,
    asset_type: type,
    media_type: type,
    preview_url: url,
    download_url: url,
    asset_id: asset.id,
  };
}

/**
 * Makes a whole canvas at once, for tests. A node is the body of a node create, with a `payload` or a `media` prompt;
 * an edge is [source index, target index, type?]. Nodes with the same kind and prompt share one file.
 */
export function seedCanvas(state: ServiceState, seed: Fields) {
  const owner = state.accounts.named(text(seed.username, 'main'));
  if (!owner) throw new Error(`No account ${seed.username}`);
  const canvas = addCanvas(state, owner, text(seed.title, '未命名画布'));
  Object.assign(canvas.viewport, seed.viewport);
  const now = state.clock.stamp();
  const drawn = new Map<string, Fields>();

  const nodeIds = listOf(seed.nodes).map((entry, index) => {
    const { payload, media, ...body } = fields(entry);
    const defaults = { title: `节点 ${index + 1}`, width: 320, height: 220, z_index: index + 1 };
    const node = addNode(canvas, { ...defaults, ...body }, now);
    const key = `${node.type} ${media}`;
    if (media && !drawn.has(key)) drawn.set(key, drawnPayload(state, owner, node, text(media)));
    node.current_payload = isRecord(payload) ? payload : (drawn.get(key) ?? null);
    return node.id;
  });
  for (const [source, target, type = 'instruction'] of listOf(seed.edges).map(listOf)) {
    const ends = { source_node_id: nodeIds[Number(source)], target_node_id: nodeIds[Number(target)] };
    addEdge(canvas, { ...ends, edge_type: type }, now);
  }
  return { id: canvas.id, nodeIds };
}
