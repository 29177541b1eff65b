/*
 * Shows the prompt's length against `PROMPT_MAX_LENGTH`; it only displays and cuts nothing.
 */
import styles from './PromptLength.module.css';
import { countCodePoints, PROMPT_MAX_LENGTH } from './promptText';

export function PromptLength({ prompt }: { prompt: string }) {
  return (
    <span className={styles.length}>
      {countCodePoints(prompt)}/{PROMPT_MAX_LENGTH}
    </span>
  );
}
