import { useLayoutEffect, useRef, useState } from 'react';
import type { ComposerImageRef } from './ComposerImageRef';
import { PromptHistory } from './PromptHistory';
import { renumberReferenceTokens } from './referenceTokens';

const NONE: readonly ComposerImageRef[] = [];

/**
 * The undo history of a prompt. `references`: the pictures that it names, where the page renames them in the prompt by
 * itself. While there are none, it counts those to come.
 */
export function usePromptHistory(prompt: string, references = NONE): PromptHistory {
  const [history] = useState(() => new PromptHistory(prompt));
  const named = useRef(references);
  // A value set by the page can be undone too, such as a template applied by mistake.
  useLayoutEffect(() => {
    const before = named.current;
    named.current = references;
    if (references !== before && references.length > 0)
      history.rewrite((text) => renumberReferenceTokens(text, before, references));
    history.record({ text: prompt, from: history.text.length, to: prompt.length });
  }, [history, prompt, references]);
  return history;
}
