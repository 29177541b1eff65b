import { useEffect, useInsertionEffect, useMemo } from 'react';
import type { ApiClient } from '../../api/ApiClient';
import { currentAccountScope } from '../../base/accountScope';
import { useShown } from '../../base/shown';
import { pageWide } from '../../base/surroundings';
import { type CanvasDocumentOptions, createCanvasDocument } from '../store/createCanvasDocument';
import { createEditor, type Editor } from './createEditor';

/** What the screen provides while it is shown. The stores go on with the last values. */
interface ScreenOptions extends CanvasDocumentOptions {
  outputDir: string;
}

interface OpenEditor {
  editor: Editor;
  options: ScreenOptions;
  /** Each business mode has its own page, and both may show the canvas. */
  screens: number;
}

const editors = pageWide(() => new Map<string, OpenEditor>());

/**
 * The stores of a canvas live until the sign-in ends. So an order is finished after the user has left the canvas, and
 * a second one is refused when they come back meanwhile.
 */
function editorOf(apiClient: ApiClient, canvasId: string): OpenEditor {
  const signIn = `${currentAccountScope().generation}:`;
  const known = editors().get(signIn + canvasId);
  if (known?.editor.document.apiClient === apiClient) return known;
  for (const key of editors().keys()) if (!key.startsWith(signIn)) editors().delete(key);
  const options: ScreenOptions = { outputDir: '' };
  const document = createCanvasDocument(apiClient, canvasId, options);
  const opened = { editor: createEditor(document, () => options.outputDir), options, screens: 0 };
  editors().set(signIn + canvasId, opened);
  return opened;
}

/** Keeps the canvas open while the caller is mounted. */
export function useOpenEditor(apiClient: ApiClient, canvasId: string, current: ScreenOptions): Editor {
  const scope = currentAccountScope();
  // biome-ignore lint/correctness/useExhaustiveDependencies: an editor belongs to one sign-in
  const opened = useMemo(() => editorOf(apiClient, canvasId), [apiClient, canvasId, scope]);
  const isShown = useShown();
  useInsertionEffect(() => void (isShown && Object.assign(opened.options, current)));
  useEffect(() => {
    opened.screens += 1;
    opened.editor.open();
    return () => {
      opened.screens -= 1;
      if (opened.screens === 0) opened.editor.close();
    };
  }, [opened]);
  return opened.editor;
}
