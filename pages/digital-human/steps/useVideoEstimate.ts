import Big from 'big.js';
import { useEffect, useState } from 'react';
import { pointsValueText } from '../../../contracts/values/points';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { PRICE_LIFE_MS } from '../../api/serverQuote';
import { retryWhile } from '../../base/retryWhile';
import { useTick } from '../../base/useTick';
import { wait } from '../../base/wait';
import { digitalHumanFailure } from '../digitalHumanErrors';
import { readReplyNumber, readReplyText } from '../replyReaders';

const DEBOUNCE_MS = 500;

/** The sum over the videos; empty unless every reply names the figure. */
function total(replies: readonly unknown[], ...keys: string[]): string {
  const figures = replies.map((reply) => pointsValueText(readReplyText(reply, keys)));
  return figures.every(Boolean)
    ? figures
        .reduce((sum, figure) => sum.plus(figure), new Big(0))
        .round(2)
        .toFixed()
    : '';
}

function readEstimate(replies: readonly unknown[]) {
  const video = total(replies, 'video_points', 'videoPoints') || '-';
  const audio = total(replies, 'audio_points', 'audioPoints') || '-';
  const seconds = total(replies, 'billable_seconds', 'billableSeconds') || '-';
  return {
    points: total(replies, 'estimated_points', 'estimatedPoints'),
    dearest: Math.max(
      ...replies.map((reply) => readReplyNumber(reply, ['estimated_points', 'estimatedPoints'])),
    ),
    detail: `画面 ${video} 点 · 音频 ${audio} 点 · 计费时长 ${seconds} 秒`,
  };
}

interface Estimate {
  points?: string;
  /** Of one video. */
  dearest?: number;
  detail?: string;
  error?: string;
  /** While the service is asked. */
  isAwaited?: boolean;
}

/** What the service expects to charge for all the requests. An answer to earlier inputs is never shown. */
export function useVideoEstimate(client: ApiClient, requests: readonly PlainRecord[]): Estimate {
  const key = JSON.stringify(requests);
  const round = useTick(PRICE_LIFE_MS);
  const [answer, setAnswer] = useState({ key: '', estimate: {} as Estimate });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each round asks anew
  useEffect(() => {
    const bodies: PlainRecord[] = JSON.parse(key);
    if (bodies.length === 0) return;
    let wanted = true;
    const keep = (estimate: Estimate) => setAnswer({ key, estimate });
    const ask = async () => {
      await wait(DEBOUNCE_MS);
      // The connection may come back while the user changes nothing.
      const estimate = await retryWhile(
        () => wanted,
        async () =>
          readEstimate(await Promise.all(bodies.map((body) => client.estimateDigitalHumanTask(body)))),
        (error) => keep({ error: digitalHumanFailure(error, '扣点预估失败，请稍后重试。').text }),
      );
      if (estimate) keep(estimate);
    };
    void ask();
    return () => {
      wanted = false;
    };
  }, [client, key, round]);
  return answer.key === key ? answer.estimate : { isAwaited: requests.length > 0 };
}
