import type { Wallet } from '../../../contracts/values/points';
import { type Message, noMessage } from '../../ui/Tone';
import { SETTLEMENT_POINTS_NOTE } from '../submitCost';

/** What a press of a paid button costs. */
export interface Price {
  /** Empty while the amount isn't known. */
  points: string;
  /** Stands in its place when the service names no amount. */
  note: string;
  /** Why the service would refuse the requests now. */
  refusal: Message;
  wallet: Wallet;
}

/** While the service is asked. */
export const unknownPrice: Price = { points: '', note: '', refusal: noMessage, wallet: 'image' };

/** For work that the service doesn't price beforehand. */
export const settledPrice: Price = { ...unknownPrice, note: SETTLEMENT_POINTS_NOTE };
