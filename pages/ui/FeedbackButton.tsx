import { type ReactNode, useEffect, useRef, useState } from 'react';
import { failureMessage } from '../../contracts/errors/failureMessage';
import { Button, type ButtonProps } from './Button';

const SHOWN_FOR_MS = 1400;

interface FeedbackButtonProps extends Omit<ButtonProps, 'onClick' | 'children' | 'busy' | 'busyText'> {
  /** May return the text to show. An error shows its message. */
  action: () => unknown;
  feedback?: string;
  children: ReactNode;
}

/** A button that shows the outcome of its action for a moment. */
export function FeedbackButton({ action, feedback = '已处理', children, ...button }: FeedbackButtonProps) {
  const [answer, setAnswer] = useState<{ text: string } | null>(null);
  const timers = useRef(new Set<ReturnType<typeof setTimeout>>());
  useEffect(() => {
    const running = timers.current;
    return () => {
      for (const timer of running) clearTimeout(timer);
    };
  }, []);

  const run = async () => {
    let text: unknown;
    try {
      text = await action();
    } catch (error) {
      text = failureMessage(error).text;
    }
    const shown = { text: typeof text === 'string' && text ? text : feedback };
    setAnswer(shown);
    const timer = setTimeout(() => {
      timers.current.delete(timer);
      setAnswer((current) => (current === shown ? null : current));
    }, SHOWN_FOR_MS);
    timers.current.add(timer);
  };

  return (
    <Button {...button} onClick={run}>
      {/* Going back to the label is not announced. */}
      <span aria-live={answer ? 'polite' : 'off'}>{answer ? answer.text : children}</span>
    </Button>
  );
}
