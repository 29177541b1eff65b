// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { createEditor } from '../editor/createEditor';
import { formFromEditorState } from '../models/CanvasGenerationForm';
import { generateNode } from './generateNode';

test('nothing is paid for with the former words of a linked text that could not be saved', async () => {
  const { document, order, pass, spent, textId, imageId } = await openPracticeCanvas();
  const editor = createEditor(document, () => '');
  await document.addEdge(textId, imageId);
  await document.writeNodePayload(textId, { markdown: '蓝色', text: '蓝色' });
  const form = formFromEditorState(
    { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' },
    '',
  );
  async function writeAndGenerate(words: string) {
    editor.texts.type(textId, words);
    // Leaving the field saves it, just before the press.
    void editor.texts.saveDraft(textId);
    await Promise.all([generateNode(editor, imageId, form), pass(10_000)]);
  }
  order('httpStatus', `/nodes/${textId}`, { value: 422 });
  await writeAndGenerate('红色');
  expect([spent(), editor.state.getState().notice]).toEqual([0, '连接的文本尚未保存，请稍后再生成']);
  await writeAndGenerate('绿色');
  expect([spent(), document.findNode(textId)?.current_payload?.text]).toEqual([1, '绿色']);
});
