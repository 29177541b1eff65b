import Big from 'big.js';
import { use, useEffect, useState } from 'react';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { SessionContext } from '../../api/SessionContext';
import {
  PRICE_LIFE_MS,
  parseServerQuote,
  quoteFailure,
  quoteRefusal,
  type ServerQuote,
} from '../../api/serverQuote';
import { pauseAfterFailures } from '../../base/createPollBackoff';
import { isAfterPress } from '../../base/pressSeries';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { useShown } from '../../base/shown';
import { surroundings } from '../../base/surroundings';
import { useTick } from '../../base/useTick';
import { wait } from '../../base/wait';
import { requestQuote } from '../../tasks/generation-v2/requestQuote';
import { notePriceShown } from '../../tasks/generation-v2/shownPrices';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { useTasks } from '../../tasks/records/useTasks';
import { type Message, noMessage } from '../../ui/Tone';
import { type Price, unknownPrice } from './Price';
import { useBalance } from './useBalance';
import { usePricedPress } from './usePricedPress';
import { useTaskLimit } from './useTaskLimit';

type PriceSource = Pick<ApiClient, 'quoteGeneration' | 'quoteGenerationV2'>;

/** Requests that differ only in their files and texts, so that one of them is priced for all. */
export interface PricedOrder {
  /**
   * Builds one request as it will be sent, with `ANY_FILE` for its files and without the user's texts, which don't
   * affect the price.
   */
  make(id: string): PlainRecord;
  count: number;
}

interface Answer {
  /** What was asked. */
  question: string;
  /** What the account could spend then. */
  limits: string;
  quotes: ServerQuote[];
  refusal: Message;
  /** When the shown price has last risen by itself. */
  roseAt?: number;
}

const EDITING_PAUSE_MS = 400;
const NO_ANSWER = '服务端报价暂不可用，实际扣点以回执为准';

const PRICED_FIELDS = ['model', 'workspace', 'task_type', 'resolution', 'aspect_ratio', 'output_count'];

/** The prices that stored requests were told may be out of date. One of each kind is priced for all. */
export function ordersOf(requests: readonly GenerationTask[]): PricedOrder[] {
  const kinds = new Map<string, PricedOrder>();
  for (const { regenerateRequest } of requests) {
    const payload = regenerateRequest?.payload ?? {};
    const kind = JSON.stringify(PRICED_FIELDS.map((field) => payload[field]));
    const make = (id: string) => ({ ...payload, client_request_id: id });
    kinds.set(kind, { make, count: (kinds.get(kind)?.count ?? 0) + 1 });
  }
  return [...kinds.values()];
}

/** The body to be priced; empty when the builder refuses the form. */
function bodyOf({ make }: PricedOrder): string {
  try {
    return JSON.stringify(make('price'));
  } catch (error) {
    if (error instanceof UserRefusal) return '';
    throw error;
  }
}

/** A refusal needn't name the price. */
const isPriced = ({ allowed, estimated_points }: ServerQuote): boolean => allowed || estimated_points > 0;

function isDearer(quotes: readonly ServerQuote[], earlier: readonly ServerQuote[]): boolean {
  return quotes.some((quote, place) => {
    const shown = earlier[place];
    return shown && isPriced(shown) && quote.estimated_points > shown.estimated_points;
  });
}

/** Its presses compare their own quotes with the price that was shown. */
const isV2 = ({ model }: PlainRecord): boolean => model === 'image_gpt_2_5';

async function quoteOf(api: PriceSource, request: PlainRecord, signal: AbortSignal): Promise<ServerQuote> {
  if (!isV2(request)) return api.quoteGeneration(request, signal);
  const priced = { ...request, client_request_id: undefined };
  const estimated_points = await requestQuote(api, priced);
  if (!signal.aborted) notePriceShown(priced, estimated_points);
  return parseServerQuote({ allowed: true, estimated_points });
}

/** Changes when the service has refused a request because of a new price. */
const lastNewPrice = (tasks: readonly GenerationTask[]): string =>
  tasks.find(({ generationSubmissionState }) => generationSubmissionState === 'quote_changed')?.updatedAt ??
  '';

interface PriceOptions {
  wallet?: Price['wallet'];
  /** Requests that were prepared and never sent. With them the press sends these alone, whatever is in the form. */
  left?: readonly GenerationTask[];
}

/**
 * What the next press costs, asked from the service while the page is shown, and again when the form or the prices
 * change, when the balance and the limits are read again, which don't tell all, and every few minutes. Undefined while
 * there is nothing to pay for.
 */
export function usePrice(
  api: PriceSource,
  orders: readonly PricedOrder[],
  { wallet = 'image', left = [] }: PriceOptions = {},
): Price | undefined {
  const isShown = useShown();
  const session = use(SessionContext);
  const limits = `${useBalance(wallet)} ${useTaskLimit()}`;
  const round = useTick(PRICE_LIFE_MS);
  const newPrice = useTasks(lastNewPrice);
  const paid = left.length > 0 ? ordersOf(left) : orders.filter(({ count }) => count > 0);
  const bodies = paid.map(bodyOf);
  const isComplete = bodies.length > 0 && !bodies.includes('');
  const requests = isComplete ? JSON.stringify([...new Set(bodies)]) : '';
  const pricedPress = usePricedPress(requests, (body) => api.quoteGeneration(JSON.parse(body)));
  const { isAsking, risenAt, news } = pricedPress;
  const question = requests && JSON.stringify([requests, newPrice, risenAt]);
  const [answer, setAnswer] = useState<Answer>({ question: '', limits, quotes: [], refusal: noMessage });

  // biome-ignore lint/correctness/useExhaustiveDependencies: the service may answer otherwise later, or to a changed account
  useEffect(() => {
    if (!isShown || !question) return;
    const asked: string[] = JSON.parse(requests);
    const run = new AbortController();
    const keep = (quotes: ServerQuote[], refusal: Message) => {
      if (run.signal.aborted) return;
      const now = surroundings.now();
      setAnswer((last) => {
        const shown = last.question === question ? last : undefined;
        const roseAt = isDearer(quotes, shown?.quotes ?? []) ? now : shown?.roseAt;
        return { question, limits, quotes, refusal, roseAt };
      });
    };
    const ask = async (failures: number): Promise<void> => {
      await wait(failures === 0 ? EDITING_PAUSE_MS : pauseAfterFailures(failures));
      if (run.signal.aborted) return;
      try {
        // A form can hold a hundred texts, each with a price of its own.
        const quotes = await runWithConcurrency(asked, (body) => quoteOf(api, JSON.parse(body), run.signal));
        keep(quotes, quotes.map(quoteRefusal).find(({ text }) => text) ?? noMessage);
      } catch (error) {
        keep([], quoteFailure(error));
        // The connection may come back while the user changes nothing.
        return ask(failures + 1);
      }
    };
    void ask(0);
    return () => run.abort();
  }, [api, isShown, question, session, round]);

  if (paid.length === 0) return undefined;
  // Without the new price, the next press would order at one that the user hasn't seen.
  if (!question || answer.question !== question) {
    const press = (order: () => void) => void pricedPress.press([], order, false);
    return {
      ...unknownPrice,
      isAwaited: question !== '',
      press,
      isAsking: isAsking || news.text !== '',
      news,
    };
  }
  const { quotes } = answer;
  // The service may have refused it for a limit that has been raised since.
  const refusal = answer.limits === limits ? answer.refusal : noMessage;
  const prices = new Map([...new Set(bodies)].map((body, place) => [body, quotes[place]]));
  const amounts = paid.map(({ count }, place) => {
    const quote = prices.get(bodies[place] ?? '');
    return quote && isPriced(quote) ? new Big(quote.estimated_points).times(count) : undefined;
  });
  const press = (order: () => void) => {
    const shown = [...prices].flatMap(([body, quote]): [string, number][] =>
      quote && isPriced(quote) && !isV2(JSON.parse(body)) ? [[body, quote.estimated_points]] : [],
    );
    void pricedPress.press(shown, order, isAfterPress(answer.roseAt));
  };
  const dearest = Math.max(...quotes.map(({ estimated_points }) => estimated_points));
  const known = { ...unknownPrice, dearest, refusal, wallet, press, isAsking, news };
  const total = amounts.reduce((sum, amount) => sum && amount && sum.plus(amount), new Big(0));
  return total
    ? { ...known, points: total.round(2).toFixed() }
    : { ...known, note: answer.refusal.text ? '' : NO_ANSWER };
}
