import { useEffect } from 'react';
import { isCurrentAccountScope } from '../../base/accountScope';
import { openOrders } from '../../base/reportOrders';
import { noteOpenOrders } from '../sign-in/openOrdersNote';
import type { SignedInService } from './SignedInService';

/** Keeps for the sign-in screen how many orders the account would leave open. */
export const useOpenOrdersNote: SignedInService = ({ scope, session }) => {
  const name = session.actor_user_name || session.username || '';
  useEffect(
    () =>
      openOrders().subscribe((counts) => {
        const count = [...counts.values()].reduce((sum, open) => sum + open, 0);
        // Signing out ends all reports, but not the orders.
        if (isCurrentAccountScope(scope)) noteOpenOrders(name, count);
      }),
    [scope, name],
  );
};
