import Big from 'big.js';
import { useEffect, useState } from 'react';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { failureMessage } from '../../contracts/errors/failureMessage';
import { contentFieldText } from '../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord, record } from '../../contracts/values/records';
import { retryWhile } from '../base/retryWhile';
import { useTick } from '../base/useTick';
import { wait } from '../base/wait';
import { type Message, noMessage } from '../ui/Tone';

/** The quote for a legacy request. */
export interface ServerQuote {
  allowed: boolean;
  estimated_points: number;
  charged_points?: number;
  actual_points?: number;
  billing_account_balance?: number | null;
  /** Why the request is refused. */
  reason?: string;
}

const AMOUNTS = ['estimated_points', 'charged_points', 'actual_points', 'billing_account_balance'] as const;

function amount(value: unknown): number {
  const points = contentFieldText(value) === '' ? Number.NaN : Number(value);
  if (!Number.isFinite(points) || points < 0) throw new UserRefusal('服务端报价点数字段无效');
  return points;
}

export function parseServerQuote(reply: unknown): ServerQuote {
  const answer = asPlainObject(reply);
  const quote = record(answer.data) ?? record(answer.detail) ?? answer;
  const { allowed, reason } = quote;
  if (typeof allowed !== 'boolean') throw new UserRefusal('服务端报价缺少 allowed');
  const amounts = AMOUNTS.filter((field) => field === 'estimated_points' || quote[field] !== undefined).map(
    (field) => [
      field,
      field === 'billing_account_balance' && quote[field] === null ? null : amount(quote[field]),
    ],
  );
  return { allowed, ...Object.fromEntries(amounts), ...(typeof reason === 'string' && { reason }) };
}

export const serverQuoteLabel = ({ allowed, estimated_points, reason }: ServerQuote): string =>
  allowed ? `服务端预估 ${estimated_points} 点` : failureMessage(reason, '当前条件不可提交').text;

/** Why the service would refuse the request; empty when it wouldn't. */
export const quoteRefusal = ({ allowed, reason }: ServerQuote): Message =>
  allowed ? noMessage : { ...failureMessage(reason, '当前条件不可提交'), tone: 'warning' };

/** A quote can fail for lack of points, too. Every other failure only leaves the price open. */
export function quoteFailure(error: unknown): Message {
  const said = failureMessage(error);
  return said.reason === 'points' ? { ...said, tone: 'warning' } : noMessage;
}

interface PermissionsSource {
  fetchFeaturePermissions(): Promise<unknown>;
}

/** The account's feature permissions, fetched once per client; null until the service has answered. */
export function useFeaturePermissions(client: PermissionsSource, enabled = true): unknown {
  const [loaded, setLoaded] = useState<{ client: PermissionsSource; permissions: unknown } | null>(null);
  useEffect(() => {
    if (!enabled) return;
    let isWanted = true;
    retryWhile(
      () => isWanted,
      () => client.fetchFeaturePermissions(),
    ).then((permissions) => isWanted && setLoaded({ client, permissions }));
    return () => {
      isWanted = false;
    };
  }, [client, enabled]);
  return enabled && loaded?.client === client ? loaded.permissions : null;
}

/** Whether the service prices this kind of work ("image", "video", …) with this model for the account. */
export function isServerQuoteEnabled(permissions: unknown, kind: string, model: string): boolean {
  const answer = asPlainObject(permissions);
  const flags = asPlainObject(asPlainObject(answer.data ?? answer).feature_flags);
  const { enabled, models } = asPlainObject(asPlainObject(flags.server_quote_v1)[kind]);
  return enabled === true && Array.isArray(models) && models.includes(model);
}

interface QuoteSource {
  quoteGeneration(request: PlainRecord, signal?: AbortSignal): Promise<ServerQuote>;
}

/** Prices may change while a page stays open. */
export const PRICE_LIFE_MS = 10 * 60_000;

/** Debounces quotes while the user edits. */
const EDITING_PAUSE_MS = 600;

/** Prices the requests one after the other; the first that is refused ends it. */
async function estimateLabel(
  client: QuoteSource,
  requests: readonly PlainRecord[],
  signal: AbortSignal,
): Promise<string> {
  let total = new Big(0);
  for (const request of requests) {
    const quote = await client.quoteGeneration(request, signal);
    if (!quote.allowed) return serverQuoteLabel(quote);
    total = total.plus(quote.estimated_points);
  }
  return `服务端预估 ${total.round(6).toFixed()} 点`;
}

/** The live price beside a submit button. */
export function useServerQuoteEstimate(
  client: QuoteSource,
  permissions: unknown,
  kind: string,
  model: string,
  requests: readonly PlainRecord[],
): { enabled: boolean; label: string } {
  const enabled = isServerQuoteEnabled(permissions, kind, model);
  const key = JSON.stringify(requests);
  const round = useTick(PRICE_LIFE_MS);
  const [estimate, setEstimate] = useState<{ client: QuoteSource; key: string; label: string } | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each round asks anew
  useEffect(() => {
    const priced: PlainRecord[] = JSON.parse(key);
    if (!enabled || priced.length === 0) return;
    const run = new AbortController();
    const keep = (label: string) => setEstimate({ client, key, label });
    const ask = async () => {
      await wait(EDITING_PAUSE_MS);
      const label = await retryWhile(
        () => !run.signal.aborted,
        () => estimateLabel(client, priced, run.signal),
        () => keep('服务端报价暂不可用，实际扣点以提交回执为准'),
      );
      if (label) keep(label);
    };
    void ask();
    return () => run.abort();
  }, [client, enabled, key, round]);
  if (requests.length === 0) return { enabled, label: '填写文案后显示预估' };
  const isCurrent = estimate?.client === client && estimate.key === key;
  return { enabled, label: isCurrent ? estimate.label : '等待服务端报价' };
}
