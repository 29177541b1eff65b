import { useEffect } from 'react';
import { isDialogOpen } from '../../ui/isDialogOpen';
import { deleteNodes } from '../commands/deleteNodes';
import type { Editor } from '../editor/createEditor';

/** Binds the board's shortcuts to the window while the editor is on screen. */
export function useShortcuts(editor: Editor, active: boolean) {
  useEffect(() => {
    if (!active) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (isTyping(event.target) || isDialogOpen()) return;
      if (event.key === 'Escape') {
        editor.gestures.cancel();
        editor.state.setState({ contextMenu: null, insertMenu: null, selectedEdgeId: null });
        return;
      }
      const command = commandFor(editor, event);
      if (!command) return;
      event.preventDefault();
      // A gesture that went on would overwrite the command's result.
      editor.gestures.cancel();
      command();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [editor, active]);
}

const isTyping = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'));

/** A click on an edge, or on a card that is drawn as a shape, leaves the focus on the board itself. */
const isBoard = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && target.dataset.tool !== undefined;

/** The node stays selected while the user is at other controls, whose keys must not delete it. */
const isAtNode = (target: EventTarget | null, nodeId: string): boolean =>
  isBoard(target) ||
  (target instanceof Element && target.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId === nodeId);

function commandFor(editor: Editor, event: KeyboardEvent): (() => unknown) | null {
  const { document, state, history, view } = editor;
  if (event.ctrlKey || event.metaKey) {
    const letter = event.key.toLowerCase();
    if (letter === 'z') return event.shiftKey ? history.redoCanvas : history.undoCanvas;
    if (letter === 'y') return history.redoCanvas;
    if (event.key === 'f') return view.fitView;
  }
  if ((event.key !== 'Delete' && event.key !== 'Backspace') || event.repeat) return null;
  const { selectedId } = document.getState();
  const { selectedEdgeId } = state.getState();
  if (selectedId) return isAtNode(event.target, selectedId) ? () => deleteNodes(editor, [selectedId]) : null;
  if (!selectedEdgeId || !isBoard(event.target)) return null;
  return () => {
    state.setState({ selectedEdgeId: null });
    return history.disconnect(selectedEdgeId);
  };
}
