import { useEffect, useInsertionEffect, useMemo } from 'react';
import type { ApiClient } from '../../api/ApiClient';
import { currentAccountScope } from '../../base/accountScope';
import { pageWide } from '../../base/surroundings';
import { type CanvasDocumentOptions, createCanvasDocument } from '../store/createCanvasDocument';
import { createEditor, type Editor } from './createEditor';

/** What the screen provides while it is shown. The stores go on with the last values. */
interface ScreenOptions extends CanvasDocumentOptions {
  outputDir: string;
}

const editors = pageWide(() => new Map<string, { editor: Editor; options: ScreenOptions }>());

/**
 * The stores of a canvas live until the sign-in ends. So an order is finished after the user has left the canvas, and
 * a second one is refused when they come back meanwhile.
 */
function editorOf(apiClient: ApiClient, canvasId: string) {
  const signIn = `${currentAccountScope().generation}:`;
  const known = editors().get(signIn + canvasId);
  if (known?.editor.document.apiClient === apiClient) return known;
  for (const key of editors().keys()) if (!key.startsWith(signIn)) editors().delete(key);
  const options: ScreenOptions = { outputDir: '' };
  const document = createCanvasDocument(apiClient, canvasId, options);
  const opened = { editor: createEditor(document, () => options.outputDir), options };
  editors().set(signIn + canvasId, opened);
  return opened;
}

/** Keeps the canvas open while the caller is mounted. */
export function useOpenEditor(apiClient: ApiClient, canvasId: string, current: ScreenOptions): Editor {
  const scope = currentAccountScope();
  // biome-ignore lint/correctness/useExhaustiveDependencies: an editor belongs to one sign-in
  const { editor, options } = useMemo(() => editorOf(apiClient, canvasId), [apiClient, canvasId, scope]);
  useInsertionEffect(() => void Object.assign(options, current));
  useEffect(() => {
    editor.open();
    return editor.close;
  }, [editor]);
  return editor;
}
