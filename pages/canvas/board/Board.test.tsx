// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { Editor } from '../editor/createEditor';
import { aNode, anEdge, openTestEditor } from '../editor/testing/openTestEditor';
import { EditorContext } from '../editor/useEditor';
import { Board } from './Board';
import { useNodeBox } from './useNodeBox';

// Every render of a card calls this hook with its node, and every render of an edge with both of its nodes.
vi.mock('./useNodeBox', { spy: true });
// Tells React that updates are wrapped in `act`; it warns otherwise.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Returns the ids for which the hook ran during the step, each once and sorted as text. An edge
 * reports both of its nodes, so an id can be listed although its own card did not render.
 */
function renderedBy(step: () => void): string[] {
  vi.mocked(useNodeBox).mockClear();
  act(step);
  return [...new Set(vi.mocked(useNodeBox).mock.calls.map(([node]) => node.id))].sort();
}

function renderBoard(editor: Editor): HTMLElement {
  const page = document.createElement('div');
  const root = createRoot(page);
  onTestFinished(() => act(() => root.unmount()));
  act(() =>
    root.render(
      <EditorContext value={editor}>
        <Board />
      </EditorContext>,
    ),
  );
  return page;
}

it('a pan or zoom renders no card, and a drag only the dragged card and its edges', async () => {
  // A grid 70 cards wide: n71, for example, lies at x 420 and y 300.
  const nodes = Array.from({ length: 5000 }, (_, index) =>
    aNode(`n${index}`, (index % 70) * 420, Math.floor(index / 70) * 300),
  );
  const { editor, gestures, view, node } = await openTestEditor({
    nodes,
    edges: [anEdge('n0', 'n1'), anEdge('n1', 'n2')],
  });
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  const board = (
    <EditorContext value={editor}>
      <Board />
    </EditorContext>
  );
  // Only 16 of the 5000 nodes take part in the first render, as the board leaves out what is far
  // from the view.
  expect(renderedBy(() => root.render(board))).toHaveLength(16);

  expect(renderedBy(() => gestures.startPan({ x: 0, y: 0 }))).toEqual([]);
  // The moves are kept small: a card that newly came into view would have to render.
  expect(renderedBy(() => gestures.move({ x: -150, y: -100 }))).toEqual([]);
  expect(renderedBy(() => view.zoomByWheel({ x: 600, y: 400 }, -100))).toEqual([]);

  act(() => gestures.startDrag(node('n0'), { x: 0, y: 0 }));
  // n1 is listed because of its edge to the dragged n0. If the edge from n1 to n2 had rendered as
  // well, n2 would be listed too.
  expect(renderedBy(() => gestures.move({ x: 30, y: 30 }))).toEqual(['n0', 'n1']);
  expect(renderedBy(() => gestures.release({ x: 30, y: 30 }))).toEqual(['n0', 'n1']);
});

it('keeps a title and a text whose save failed while its card is out of view, and saves it when the service is back', async () => {
  const { editor, api, view, node } = await openTestEditor({ nodes: [aNode('a'), aNode('far', 50_000)] });
  const page = renderBoard(editor);
  // Looked up anew on each call, since the card leaves the page and comes back as another element.
  const field = () => page.querySelector<HTMLTextAreaElement>('[data-node-id="a"] textarea');

  api.patchCanvasNode.mockRejectedValue(new Error('offline'));
  act(() => {
    // React ignores a value that is set through the element's own property.
    Reflect.set(HTMLTextAreaElement.prototype, 'value', '还没保存', field());
    // React listens at the root, so the event has to bubble up to it.
    field()?.dispatchEvent(new Event('input', { bubbles: true }));
  });
  // Moves the view to the far card, so that card a is unmounted with its unsaved text.
  await act(async () => view.panTo({ x: 50_000, y: 0 }));
  await act(() => editor.document.flushLayout());
  expect(field()).toBeNull();

  await act(async () => view.panTo({ x: 0, y: 0 }));
  // The new text field can't have this from the old one: the draft is held outside the card.
  expect(field()?.value).toBe('还没保存');
  expect(page.textContent).toContain('未保存');
  // Also while several writes fail, each after a load.
  await act(() => editor.texts.saveTitle('a', '卖点'));

  // The service answers again, and returns the node merged with the changes sent, as a successful
  // save does.
  api.patchCanvasNode.mockImplementation(async (_, id, changes) => ({ ...node(id), ...changes }));
  // Nothing is typed or saved by hand from here on; the reload alone has to send both drafts.
  await act(editor.document.reload);
  expect(node('a')).toMatchObject({ title: '卖点', current_payload: { text: '还没保存' } });
  // The exact match also shows that the mark for unsaved changes is gone, and the empty object
  // that no draft is left over.
  expect([page.textContent, editor.drafts.getState()]).toEqual(['卖点还没保存', {}]);
});

it('arrow keys move only the selected card, and one undo takes back a key that was held', async () => {
  const { editor, selection, history, node } = await openTestEditor({ nodes: [aNode('a'), aNode('b', 500)] });
  const page = renderBoard(editor);
  const press = (id: string, key: string, more: KeyboardEventInit = {}) =>
    act(() => {
      const event = new KeyboardEvent('keydown', { key, bubbles: true, ...more });
      page.querySelector(`[data-node-id="${id}"]`)?.dispatchEvent(event);
    });
  act(() => selection.selectNode('a'));
  // Card b gets the key but is not selected, so it must stay at y 0.
  press('b', 'ArrowDown');
  press('a', 'ArrowUp', { shiftKey: true });
  press('a', 'ArrowRight');
  // `repeat` marks a key that is held down. The two presses to the right add up to 20, while the
  // one with shift moved the card by 100.
  press('a', 'ArrowRight', { repeat: true });
  expect([node('a').position, node('b').position]).toEqual([
    { x: 20, y: -100 },
    { x: 500, y: 0 },
  ]);
  await act(history.undoCanvas);
  // One undo takes back both steps to the right, from 20 to 0, but leaves the earlier move up,
  // which was a press of its own.
  expect(node('a').position).toEqual({ x: 0, y: -100 });
});

it('a right click selects its card alone, on which the context menu acts', async () => {
  const { editor, state, selection, document } = await openTestEditor({
    nodes: [aNode('a'), aNode('b', 500)],
  });
  const page = renderBoard(editor);
  // Card b is part of a group first, so the test shows that a right click dissolves the group
  // instead of keeping it.
  act(() => selection.selectMany(['a', 'b']));
  // Button 2 is the right one.
  const press = new PointerEvent('pointerdown', { button: 2, bubbles: true });
  act(() => void page.querySelector('[data-node-id="b"]')?.dispatchEvent(press));
  expect([document.getState().selectedId, state.getState().multiSelection]).toEqual(['b', []]);
});

it('animates a derived edge only while its source is running', async () => {
  // The test document measures no paths.
  vi.spyOn(SVGGeometryElement.prototype, 'getTotalLength').mockReturnValue(200);
  const derived = (source: string, target: string) => ({
    ...anEdge(source, target),
    edge_type: 'derived' as const,
  });
  const { editor } = await openTestEditor({
    nodes: [aNode('busy', 0, 0, { status: 'running' }), aNode('a', 500), aNode('b', 500, 300)],
    edges: [derived('busy', 'a'), derived('a', 'b')],
  });
  const page = renderBoard(editor);
  // Counts the paths of an edge that are painted by reference to a definition such as a gradient,
  // which only the animation draws here.
  const segments = (id: string) => page.querySelectorAll(`[data-edge-id="${id}"] path[stroke^="url"]`).length;
  // Both edges are derived and differ in the status of their source: only busy is running.
  expect([segments('busy>a'), segments('a>b')]).toEqual([3, 0]);
});

it('a picture that could not be loaded is tried again, and the card does not ask for another meanwhile', async () => {
  // Only intervals are faked, so that the other timers which the editor or React may use still
  // run.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const current_payload = { type: 'image', download_url: 'https://files.test/paid.png' };
  const { editor } = await openTestEditor({ nodes: [aNode('a', 0, 0, { type: 'image', current_payload })] });
  const page = renderBoard(editor);
  const picture = () => page.querySelector('img[alt="画布节点预览"]');
  // The test raises the error itself, so the result doesn't depend on the network.
  act(() => void picture()?.dispatchEvent(new Event('error')));
  expect(picture()).toBeNull();
  expect(page.textContent).toContain('图片暂时无法显示');

  vi.stubGlobal(
    'Image',
    class {
      onload = () => {};
      /**
       * Reports success as soon as an address is set, so the code under test has to attach its
       * `onload` before that.
       */
      set src(_: string) {
        this.onload();
      }
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  // The retry runs inside `act`, so the picture is back in the page when the next line looks for
  // it.
  act(() => void vi.advanceTimersByTime(15_000));
  expect(picture()).not.toBeNull();
});

it('a video that could not be loaded is tried again', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const current_payload = { type: 'video', download_url: 'https://files.test/paid.mp4' };
  const { editor } = await openTestEditor({ nodes: [aNode('a', 0, 0, { type: 'video', current_payload })] });
  const page = renderBoard(editor);
  const video = page.querySelector('video') as HTMLVideoElement;
  // Unlike a picture, the video element stays in the page and is loaded again in place; the
  // replaced `load` answers at once with the event of a success.
  vi.spyOn(video, 'load').mockImplementation(() => void video.dispatchEvent(new Event('loadedmetadata')));
  act(() => void video.dispatchEvent(new Event('error')));
  expect(page.querySelector('[role="alert"]')).not.toBeNull();
  act(() => void vi.advanceTimersByTime(15_000));
  // The alert disappears through the retry alone, without a press by the user.
  expect(page.querySelector('[role="alert"]')).toBeNull();
});
