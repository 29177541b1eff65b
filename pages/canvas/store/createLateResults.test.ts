import { expect, test } from 'vitest';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { createNodeDrafts } from '../document/createNodeDrafts';
import { createHistory } from '../editor/createHistory';
import { formFromEditorState } from '../models/CanvasGenerationForm';
import { createCanvasGroups } from './createCanvasGroups';
import { createMediaFit } from './createMediaFit';

const FORM = formFromEditorState(
  { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' },
  '保温杯',
);

test.each([
  ['at once', 0],
  ['after the run has ended', 60_000],
])('a card that was deleted while it generated gets its paid picture when undone %s', async (_, waited) => {
  const { document, pass, spent, stored, imageId } = await openPracticeCanvas();
  const history = createHistory({
    document,
    mediaFit: createMediaFit(document),
    groups: createCanvasGroups(document),
    drafts: createNodeDrafts(document.canvasId),
  });
  await document.submitGeneration(imageId, FORM);
  await history.deleteNodes([imageId]);
  await pass(waited);
  await history.undoCanvas();
  await pass(60_000);
  expect([...stored.nodes.values()].at(-1)?.current_payload?.url).toMatch(/^https/);
  expect(spent()).toBe(1);
});
