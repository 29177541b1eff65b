import { useLayoutEffect, useState } from 'react';
import { PromptHistory } from './PromptHistory';

/** A prompt's text, owned here or by the page, with its undo history. */
export function usePrompt(
  promptValue: string | undefined,
  onPromptChange: ((prompt: string) => void) | undefined,
) {
  const [kept, setKept] = useState('');
  const prompt = promptValue ?? kept;
  const [history] = useState(() => new PromptHistory(prompt));
  // A value set by the page can be undone too, such as a template applied by mistake.
  useLayoutEffect(
    () => history.record({ text: prompt, from: history.text.length, to: prompt.length }),
    [history, prompt],
  );

  const setPrompt = (next: string) => {
    if (promptValue === undefined) setKept(next);
    else onPromptChange?.(next);
  };
  return { prompt, setPrompt, history };
}
