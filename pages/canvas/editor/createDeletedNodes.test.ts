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

test.each([
  ['at once', 0, false],
  ['at once, before the client ends', 0, true],
  ['after the run has ended', 60_000, false],
])(
  'a card that was deleted while it generated gets its paid picture when undone %s',
  async (_, waited, ends) => {
    const { document, open, pass, spent, stored, imageId } = await openPracticeCanvas();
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
    const restored = () => [...stored.nodes.values()].at(-1);
    // The impatient user presses again.
    if (!waited) await document.submitGeneration(restored()?.id ?? '', FORM);
    if (ends) {
      document.close();
      await open();
    }
    await pass(60_000);
    expect(restored()?.current_payload?.url).toMatch(/^https/);
    expect([spent(), restored()?.editor_state.canvas_awaited_run]).toEqual([1, undefined]);
  },
);
