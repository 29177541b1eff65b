import { createContext } from 'react';
import type { AccountSession } from './AccountSession';

/** The workbench provides the signed-in account, with its current balances. */
export const SessionContext = createContext<AccountSession | null>(null);
