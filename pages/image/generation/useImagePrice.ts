import { useEffect, useState } from 'react';
import { vessa35QuoteRequest } from '../../../contracts/legacy/imageRequests';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { pointsValueText } from '../../../contracts/values/points';
import type { ApiClient } from '../../api/ApiClient';
import { quoteFailure, quoteRefusal } from '../../api/serverQuote';
import { pauseAfterFailures } from '../../base/createPollBackoff';
import { randomUuid } from '../../base/requestIds';
import { wait } from '../../base/wait';
import { type Message, noMessage } from '../../ui/Tone';
import type { ImageForm } from './imageForm';

interface ImagePrice {
  /** The price as a sentence. */
  label: string;
  /** Empty while the service hasn't named an amount for exactly this form. */
  points: string;
  /** Shown before the click: the service would refuse the request, or gave no price. */
  warning: Message;
}

const EDITING_PAUSE_MS = 500;

const noPrice: ImagePrice = { label: '最终扣点以服务端确认为准', points: '', warning: noMessage };
const NO_ANSWER: Message = { text: '服务端报价暂不可用，实际扣点以回执为准', tone: 'warning' };
/** This model has one price, and no quotes. */
const VESSA_25_PRICE: ImagePrice = { ...noPrice, label: '1.00 点/张' };

const priceOf = (points: string): ImagePrice => ({
  label: `服务端预估 ${points} 点`,
  points,
  warning: noMessage,
});

async function requestQuote(
  api: ApiClient,
  businessMode: BusinessMode,
  { model, ratio, resolution, count, prompt }: ImageForm,
  signal: AbortSignal,
): Promise<ImagePrice> {
  if (model === 'image_gpt_2_5') {
    const request = vessa35QuoteRequest({
      businessMode,
      workspace: 'multi_image',
      sizeTier: resolution,
      aspectRatio: ratio,
      outputCount: count,
      userRequirements: prompt,
      urls: [],
      clientRequestId: randomUuid(),
    });
    return priceOf(pointsValueText((await api.quoteGenerationV2(request)).estimated_points));
  }
  const request = {
    model,
    business_mode: businessMode,
    workspace: 'multi_image',
    output_count: count,
    prompt,
    size: resolution,
    aspectRatio: ratio,
  };
  const quote = await api.quoteGeneration(request, signal);
  return { ...priceOf(pointsValueText(quote.estimated_points)), warning: quoteRefusal(quote) };
}

/**
 * The live price of the form. The last price stays visible while only the prompt changes, which doesn't affect it.
 * `occasion` changes when the service reports a price change.
 */
export function useImagePrice(
  api: ApiClient,
  businessMode: BusinessMode,
  form: ImageForm,
  occasion: string,
): ImagePrice {
  const { model, ratio, resolution, count, prompt } = form;
  const selection = JSON.stringify([model, ratio, resolution, count, occasion]);
  const [quoted, setQuoted] = useState({ selection: '', prompt: '', price: noPrice });
  const hasQuotes = model !== 'image_vessa2_5' && prompt.trim() !== '';

  // biome-ignore lint/correctness/useExhaustiveDependencies: the selection stands for all that the price depends on
  useEffect(() => {
    if (!hasQuotes) return;
    const run = new AbortController();
    const keep = (price: ImagePrice) => run.signal.aborted || setQuoted({ selection, prompt, price });
    const ask = async (failures: number): Promise<void> => {
      await wait(failures === 0 ? EDITING_PAUSE_MS : pauseAfterFailures(failures));
      if (run.signal.aborted) return;
      try {
        keep(await requestQuote(api, businessMode, form, run.signal));
      } catch (error) {
        const refusal = quoteFailure(error);
        keep({ ...noPrice, warning: refusal.text ? refusal : NO_ANSWER });
        // The connection may come back while the user changes nothing.
        return ask(failures + 1);
      }
    };
    void ask(0);
    return () => run.abort();
  }, [api, businessMode, selection, prompt, hasQuotes]);

  if (model === 'image_vessa2_5') return VESSA_25_PRICE;
  if (!hasQuotes || quoted.selection !== selection) return noPrice;
  return quoted.prompt === prompt ? quoted.price : { ...quoted.price, points: '' };
}
