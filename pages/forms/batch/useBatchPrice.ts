import { useEffect, useState } from 'react';
import { exactPointsProduct } from '../../../contracts/values/points';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { parseServerQuote, quoteFailure, quoteRefusal, type ServerQuote } from '../../api/serverQuote';
import { type Message, noMessage } from '../../ui/Tone';

type PriceSource = Pick<ApiClient, 'quoteGeneration' | 'quoteGenerationV2'>;

interface BatchPrice {
  /** The price as a sentence; empty while there is nothing to pay for. */
  label: string;
  /** Why the service would refuse the requests now, such as missing points. */
  refusal: Message;
}

async function requestQuote(
  api: PriceSource,
  request: PlainRecord,
  signal: AbortSignal,
): Promise<ServerQuote> {
  if (request.model !== 'image_gpt_2_5') return api.quoteGeneration(request, signal);
  const quote = await api.quoteGenerationV2({ ...request, client_request_id: undefined });
  return parseServerQuote({ ...quote, allowed: true });
}

/**
 * The price of a batch before it is sent. Its requests differ only in their pictures, so one is quoted without its
 * picture, and the total follows the picture count without a new quote.
 */
export function useBatchPrice(api: PriceSource, request: PlainRecord, count: number): BatchPrice {
  const key = JSON.stringify(request);
  const [quoted, setQuoted] = useState<{ key: string; quote?: ServerQuote; refusal: Message }>();
  useEffect(() => {
    if (count === 0) return;
    const run = new AbortController();
    const keep = (refusal: Message, quote?: ServerQuote) =>
      run.signal.aborted || setQuoted({ key, quote, refusal });
    requestQuote(api, JSON.parse(key), run.signal).then(
      (quote) => keep(quoteRefusal(quote), quote),
      (error) => keep(quoteFailure(error)),
    );
    return () => run.abort();
  }, [api, key, count]);

  if (count === 0 || quoted?.key !== key) return { label: '', refusal: noMessage };
  const { quote, refusal } = quoted;
  const total = quote && exactPointsProduct(quote.estimated_points, count);
  if (!total) return { label: '服务端报价暂不可用，实际扣点以回执为准', refusal };
  return { label: `服务端预估 ${total} 点`, refusal };
}
