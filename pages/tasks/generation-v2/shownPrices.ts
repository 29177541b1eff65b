import type { PlainRecord } from '../../../contracts/values/records';
import { pageWide } from '../../base/surroundings';

/** Points for one picture. */
interface KnownPrice {
  /** Beside the button. */
  shown: number;
  /** What a press was refused with, until the button shows as much. */
  told: number;
}

/** What the user knows of the prices, by the settings that decide them. */
const prices = pageWide(() => new Map<string, KnownPrice>());

const ROUNDING = 0.001;

function priceOf(request: PlainRecord, points: string): [kind: string, perPicture: number] {
  const { model, business_mode, workspace, task_type, resolution, output_count = 1 } = request;
  const kind = JSON.stringify([model, business_mode, workspace, task_type, resolution]);
  return [kind, Number(points) / Number(output_count)];
}

/** Call when the price of such a request appears beside a paid button. */
export function notePriceShown(request: PlainRecord, points: string): void {
  const [kind, shown] = priceOf(request, points);
  const { told = 0 } = prices().get(kind) ?? {};
  prices().set(kind, { shown, told: told > shown ? told : 0 });
}

/** True when a request costs more than the user knew. From then on the user knows it. */
export function tellPrice(request: PlainRecord, points = ''): boolean {
  const [kind, price] = priceOf(request, points);
  const known = prices().get(kind);
  if (!known || price <= Math.max(known.shown, known.told) + ROUNDING) return false;
  prices().set(kind, { ...known, told: price });
  return true;
}
