import { use } from 'react';
import { parsePointNumber } from '../../../contracts/values/points';
import { imageRemainingBalance, videoRemainingBalance } from '../../api/AccountSession';
import { SessionContext } from '../../api/SessionContext';
import type { Price } from './Price';

/** What the signed-in account can spend; null when the service doesn't say. */
export function useBalance(wallet: Price['wallet']): number | null {
  const session = use(SessionContext);
  return parsePointNumber(
    wallet === 'video' ? videoRemainingBalance(session) : imageRemainingBalance(session),
  );
}
