import { useState } from 'react';
import type { ServerQuote } from '../../api/serverQuote';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import { withTimeout } from '../../base/withTimeout';
import { type Message, noMessage } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';

/** A press waits no longer for the price, and orders. */
const ANSWER_LIMIT_MS = 2_000;
/** A double click is over by then, and the new price is shown. */
const HOLD_MS = 1_000;

const PRICE_RISEN: Message = {
  text: '价格已更新，未提交；请确认后再次点击',
  tone: 'warning',
  reason: 'outdated',
};

/** The bodies of requests, and the points that the user sees for them. */
type ShownPrices = readonly (readonly [body: string, points: number])[];

/** A form can hold a hundred texts, each with a price of its own. They rise together. */
const kindOf = (body: string): string => JSON.stringify({ ...JSON.parse(body), script_text: undefined });

/**
 * Older models charge whatever the price is when a request arrives, so each press asks for it again, once for each kind
 * of request. If it has risen since it was shown, the press orders nothing. `question` names what is priced; empty while
 * nothing can be.
 */
export function usePricedPress(question: string, quote: (body: string) => Promise<ServerQuote>) {
  const [isAsking, setAsking] = useState(false);
  const [rise, setRise] = useState({ at: 0, question: '' });
  const latestQuestion = useHandler(() => question);

  async function hasRisen(shown: ShownPrices): Promise<boolean> {
    const kinds = new Map(shown.map((price) => [kindOf(price[0]), price]));
    const answers = [...kinds.values()].map(([body, points]) =>
      withTimeout(ANSWER_LIMIT_MS, quote(body)).then(
        ({ estimated_points }) => estimated_points > points,
        () => false,
      ),
    );
    return (await Promise.all(answers)).includes(true);
  }

  return {
    isAsking,
    /** When a press last found a higher price: the shown one is out of date since. */
    risenAt: rise.at,
    news: question !== '' && rise.question === question ? PRICE_RISEN : noMessage,

    /** `isUnread`: the shown price has risen just before, while the hand was on its way. */
    async press(shown: ShownPrices, order: () => void, isUnread: boolean): Promise<void> {
      if (isAsking) return;
      if (shown.length === 0 && !isUnread) {
        setRise({ ...rise, question: '' });
        return order();
      }
      const isCurrent = makeScopeGuard();
      setAsking(true);
      const isHigher = isUnread || (await hasRisen(shown));
      // Settings that were changed meanwhile have a price that the user hasn't seen.
      const isOther = !['', question].includes(latestQuestion());
      const isRefused = isHigher || isOther;
      setRise(isRefused ? { at: surroundings.now(), question: latestQuestion() } : { ...rise, question: '' });
      if (isRefused) await wait(HOLD_MS);
      setAsking(false);
      if (!isRefused && isCurrent()) order();
    },
  };
}
