import { expect, test } from 'vitest';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { createNodeDrafts } from '../document/createNodeDrafts';
import { formFromEditorState } from '../models/CanvasGenerationForm';
import { createCanvasGroups } from '../store/createCanvasGroups';
import { createMediaFit } from '../store/createMediaFit';
import { createHistory } from './createHistory';

const FORM = formFromEditorState(
  { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' },
  '保温杯',
);

async function openWithPicture() {
  const canvas = await openPracticeCanvas();
  const { document, stored, imageId } = canvas;
  const history = createHistory({
    document,
    mediaFit: createMediaFit(document),
    groups: createCanvasGroups(document),
    drafts: createNodeDrafts(document.canvasId),
  });
  await document.submitGeneration(imageId, FORM);
  return { ...canvas, history, last: () => [...stored.nodes.values()].at(-1) };
}

test.each([
  ['at once', 0, false],
  ['at once, before the client ends', 0, true],
  ['after the run has ended', 60_000, false],
])(
  'a card that was deleted while it generated gets its paid picture when undone %s',
  async (_, waited, ends) => {
    const { document, open, pass, spent, imageId, history, last } = await openWithPicture();
    await history.deleteNodes([imageId]);
    await pass(waited);
    await history.undoCanvas();
    // The impatient user presses again.
    if (!waited) await document.submitGeneration(last()?.id ?? '', FORM);
    if (ends) {
      document.close();
      await open();
    }
    await pass(60_000);
    expect(last()?.current_payload?.url).toMatch(/^https/);
    expect([spent(), last()?.editor_state.canvas_awaited_run]).toEqual([1, undefined]);
  },
);

test('a paid picture comes back when the replies to its deletion and its restoration are lost', async () => {
  const { order, pass, stored, imageId, history, last } = await openWithPicture();
  await pass(60_000);
  order('replyLost', '/nodes');
  expect(await history.deleteNodes([imageId])).toBe(false);
  order('replyLost', '/nodes', { times: 1 });
  await history.undoCanvas();
  expect([stored.nodes.size, last()?.current_payload?.url]).toEqual([2, expect.stringMatching(/^https/)]);
});

test('a deletion can be undone although steps that were taken before are still under way', async () => {
  const { pass, stored, imageId, textId, history } = await openWithPicture();
  await pass(60_000);
  await history.deleteNodes([textId]);
  const steps = [history.undoCanvas(), history.undoCanvas(), history.deleteNodes([imageId])];
  await Promise.all(steps);
  await history.undoCanvas();
  expect(stored.nodes.size).toBe(2);
});
