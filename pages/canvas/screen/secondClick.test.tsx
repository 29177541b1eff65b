// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished } from 'vitest';
import type { CanvasNodePayload } from '../../../contracts/canvas/CanvasDocument';
import { aNode, openTestEditor } from '../editor/testing/openTestEditor';
import { EditorContext } from '../editor/useEditor';
import { SelectedNodeTools } from '../inspector/SelectedNodeTools';
import { VideoConcatPanel } from '../panels/VideoConcatPanel';
import { VideoEditPanel } from '../panels/VideoEditPanel';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

it.each([
  ['提交拼接', <VideoConcatPanel key="" onClose={() => {}} />],
  ['拆解', <VideoEditPanel key="" onClose={() => {}} />],
  ['脚本拆解', <SelectedNodeTools key="" />],
])('%s, put under the pointer by the first click of a double click, orders nothing', async (label, tools) => {
  const payload = { type: 'video', download_url: 'https://cdn.test/a.mp4' } as CanvasNodePayload;
  const nodes = ['a', 'b'].map((id) => aNode(id, 0, 0, { type: 'video', current_payload: payload }));
  const { editor, api, document: canvas } = await openTestEditor({ nodes });
  const actions = { video_concat: { available: true }, video_script_breakdown: { available: true } };
  api.getCanvasModelRoutes = async () => ({ derivatives: { actions } });
  await canvas.open();
  canvas.select('a');
  const page = document.body.appendChild(document.createElement('div'));
  const root = createRoot(page);
  onTestFinished(() => act(() => root.unmount()));
  act(() => root.render(<EditorContext value={editor}>{tools}</EditorContext>));
  const button = [...page.querySelectorAll('button')].find((each) => each.textContent?.startsWith(label));
  const click = (detail: number) =>
    act(async () => void button?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail })));
  await click(2);
  expect(api.createCanvasNode).not.toHaveBeenCalled();
  await click(1);
  await expect.poll(() => api.createCanvasNode.mock.calls.length).toBe(1);
});
