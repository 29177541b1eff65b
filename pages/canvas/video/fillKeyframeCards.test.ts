// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { aNode, openTestEditor } from '../editor/testing/openTestEditor';

const spec = { action: 'video_keyframe_grid', source_node_id: 'video', params: { max_grid_images: 3 } };

/** Cards are made in the order of their ids. */
const card = (id: string, fields: Partial<CanvasNode> = {}) =>
  aNode(id, 0, 0, {
    type: 'image',
    created_at: id,
    editor_state: { canvas_derivative_spec: spec },
    ...fields,
  });

function filled(id: string, run: string, image_index: number) {
  const images = [0, 1, 2].map((index) => ({ url: `https://files.test/${run}${index}.png` }));
  return card(id, {
    current_payload: { download_url: images[image_index]?.url, derivative: { images, image_index } },
  });
}

test('opening a canvas completes interrupted keyframe cards and spares those of other runs', async () => {
  const { api } = await openTestEditor({
    nodes: [
      // The user deleted both further cards of this run; the next run failed.
      filled('a0', 'a', 0),
      card('b0', { status: 'failed' }),
      card('b1'),
      card('b2'),
      filled('c0', 'c', 0),
      filled('c1', 'c', 1),
      card('c2'),
      filled('d0', 'd', 0),
      card('d1'),
      card('d2'),
    ],
  });
  const writes = () =>
    api.patchCanvasNode.mock.calls.map(([, id, { current_payload }]) => [id, current_payload?.download_url]);
  await expect.poll(writes).toEqual(['c2', 'd1', 'd2'].map((id) => [id, `https://files.test/${id}.png`]));
});

test('a change on another computer that comes between keeps no paid picture from its card', async () => {
  const nodes: CanvasNode[] = [];
  const { api, document, node } = await openTestEditor({ nodes });
  const conflict = Object.assign(new Error(), { detail: { code: 'canvas.revision_conflict' } });
  api.patchCanvasNode.mockRejectedValueOnce(conflict);
  nodes.push(filled('a0', 'a', 0), card('a1'), card('a2'));
  await document.reload();
  const shown = () => ['a1', 'a2'].map((id) => node(id).current_payload?.download_url);
  await expect.poll(shown).toEqual(['https://files.test/a1.png', 'https://files.test/a2.png']);
});
