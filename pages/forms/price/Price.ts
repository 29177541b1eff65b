import type { Wallet } from '../../../contracts/values/points';
import { type Message, noMessage } from '../../ui/Tone';
import { SETTLEMENT_POINTS_NOTE } from '../submitCost';

/** What a press of a paid button costs. */
export interface Price {
  /** Empty while the amount isn't known. */
  points: string;
  /** Points for the dearest of its requests; 0 while that isn't known. */
  dearest: number;
  /** Stands in its place when the service names no amount. */
  note: string;
  /** While the service is asked for the amount. */
  isAwaited?: boolean;
  /** Why the service would refuse the requests now. */
  refusal: Message;
  wallet: Wallet;
  /** Orders at this price. */
  press(order: () => void): void;
  /** While a press asks whether the price still holds. */
  isAsking: boolean;
  /** Why the last press has ordered nothing. */
  news: Message;
}

/** Nobody has named the amount. */
export const unknownPrice: Price = {
  points: '',
  dearest: 0,
  note: '',
  refusal: noMessage,
  wallet: 'image',
  press: (order) => order(),
  isAsking: false,
  news: noMessage,
};

/** For work that the service doesn't price beforehand. */
export const settledPrice: Price = { ...unknownPrice, note: SETTLEMENT_POINTS_NOTE };
