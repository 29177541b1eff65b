// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import type { ApiClient } from '../../api/ApiClient';
import { ShownContext } from '../../base/shown';
import { formFromEditorState } from '../models/CanvasGenerationForm';
import type { Editor } from './createEditor';
import { useOpenEditor } from './useOpenEditor';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const FORM = formFromEditorState(
  { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' },
  '保温杯',
);

let editor: Editor;

function Screen({ api, canvasId, mode }: { api: ApiClient; canvasId: string; mode: BusinessMode }) {
  editor = useOpenEditor(api, canvasId, { businessMode: mode, outputDir: '' });
  return null;
}

test('a canvas that is open in both business modes takes the shown one, and goes on when the other is left', async () => {
  const { api, stored, pass, imageId } = await openPracticeCanvas();
  const window = createRoot(document.createElement('div'));
  const show = (shown: BusinessMode, ...open: BusinessMode[]) =>
    act(async () => {
      window.render(
        open.map((mode) => (
          <ShownContext key={mode} value={mode === shown}>
            <Screen api={api} canvasId={stored.id} mode={mode} />
          </ShownContext>
        )),
      );
      await pass(1000);
    });
  await show('domestic', 'domestic');
  await show('crossBorder', 'domestic', 'crossBorder');
  await show('domestic', 'domestic', 'crossBorder');
  void editor.document.submitGeneration(imageId, FORM);
  await show('domestic', 'domestic');
  await act(() => pass(10_000));
  expect(editor.document.findNode(imageId)).toMatchObject({
    current_version: 1,
    active_run: null,
    editor_state: { business_mode: 'domestic' },
  });
  act(() => window.unmount());
});
