import { useLayoutEffect, useState } from 'react';
import { PromptHistory } from './PromptHistory';

/** The undo history of a prompt. */
export function usePromptHistory(prompt: string): PromptHistory {
  const [history] = useState(() => new PromptHistory(prompt));
  // A value set by the page can be undone too, such as a template applied by mistake.
  useLayoutEffect(
    () => history.record({ text: prompt, from: history.text.length, to: prompt.length }),
    [history, prompt],
  );
  return history;
}
