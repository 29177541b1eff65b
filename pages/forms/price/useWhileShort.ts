import { useState } from 'react';
import { type Message, noMessage } from '../../ui/Tone';
import type { Price } from './Price';
import { useBalance } from './useBalance';

/** Below every balance, so that a message stays over once points have come in. */
const OVER = -1;

/** Hides a message about missing points once the balance has risen since it came. */
export function useWhileShort(message: Message, wallet: Price['wallet'] = 'image'): Message {
  const balance = useBalance(wallet);
  const [told, setTold] = useState({ text: '', lowest: balance });
  const text = message.reason === 'points' ? message.text : '';
  const lowest = told.text === text ? told.lowest : balance;
  const isOver = balance !== null && lowest !== null && balance > lowest;
  // The balance may be read again only after the refusal.
  const next = isOver ? OVER : (balance ?? lowest);
  if (told.text !== text || told.lowest !== next) setTold({ text, lowest: next });
  return text && isOver ? noMessage : message;
}
