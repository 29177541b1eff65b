import { useLayoutEffect, useState } from 'react';
import { PromptHistory } from './PromptHistory';

/** The text of a prompt, kept here or by the page, with the steps that led to it. */
export function usePrompt(
  promptValue: string | undefined,
  onPromptChange: ((prompt: string) => void) | undefined,
) {
  const [kept, setKept] = useState('');
  const prompt = promptValue ?? kept;
  const [history] = useState(() => new PromptHistory(prompt));
  // What the page sets is a step too, such as a template that was not meant.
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
