import { useEffect, useState } from 'react';
import { type Message, noMessage } from '../../ui/Tone';
import type { Price } from './Price';
import { useBalance } from './useBalance';
import { useTaskLimit } from './useTaskLimit';

/** Below every amount, so that a message stays over once points have come in. */
const OVER = -1;

/** Whether an amount has risen since the message with this text came. */
function useHasRisen(amount: number | null, text: string): boolean {
  const [told, setTold] = useState({ text: '', lowest: amount });
  const lowest = told.text === text ? told.lowest : amount;
  const isOver = amount !== null && lowest !== null && amount > lowest;
  // It may be read again only after the refusal.
  const next = isOver ? OVER : (amount ?? lowest);
  if (told.text !== text || told.lowest !== next) setTold({ text, lowest: next });
  return isOver;
}

const NEWS_MS = 20_000;

/** Whether the message with this text has been there for a while. */
function useIsOld(text: string): boolean {
  const [isOld, setOld] = useState(false);
  useEffect(() => {
    if (!text) return;
    const timer = setTimeout(() => setOld(true), NEWS_MS);
    return () => {
      clearTimeout(timer);
      setOld(false);
    };
  }, [text]);
  return isOld;
}

/**
 * Hides a message about missing points once the balance has risen since it came, or the account's limit for one task,
 * which the service refuses with the same words. Beside a price, it is hidden after a while, since the total limit
 * may have been raised: from then on the price, or another press, tells whether the service still refuses.
 */
export function useWhileShort(
  message: Message,
  wallet: Price['wallet'] = 'image',
  isPriced = false,
): Message {
  const text = message.reason === 'points' ? message.text : '';
  const hasPoints = useHasRisen(useBalance(wallet), text);
  const mayCostMore = useHasRisen(useTaskLimit(), text);
  const isOld = useIsOld(text) && isPriced;
  return text && (hasPoints || mayCostMore || isOld) ? noMessage : message;
}
