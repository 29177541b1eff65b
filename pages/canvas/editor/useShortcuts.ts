import { useEffect } from 'react';
import type { Editor } from './createEditor';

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

const isDialogOpen = (): boolean =>
  [...document.querySelectorAll('[role="dialog"], [role="alertdialog"]')].some((dialog) =>
    dialog.checkVisibility(),
  );

function commandFor(
  { document, state, history, view }: Editor,
  event: KeyboardEvent,
): (() => unknown) | null {
  if (event.ctrlKey || event.metaKey) {
    const letter = event.key.toLowerCase();
    if (letter === 'z') return event.shiftKey ? history.redoCanvas : history.undoCanvas;
    if (letter === 'y') return history.redoCanvas;
    if (event.key === 'f') return view.fitView;
  }
  if ((event.key !== 'Delete' && event.key !== 'Backspace') || event.repeat) return null;
  const { selectedId } = document.getState();
  const { selectedEdgeId } = state.getState();
  if (selectedId) return () => history.deleteNodes([selectedId]);
  if (!selectedEdgeId) return null;
  return () => {
    state.setState({ selectedEdgeId: null });
    return document.removeEdge(selectedEdgeId);
  };
}
