import { createContext, use } from 'react';
import type { Editor } from './createEditor';

export const EditorContext = createContext<Editor | null>(null);

/** The stores of the open canvas. The value never changes, so components subscribe to what they show. */
export function useEditor(): Editor {
  const editor = use(EditorContext);
  if (!editor) throw new Error('useEditor needs a CanvasEditor above it');
  return editor;
}
