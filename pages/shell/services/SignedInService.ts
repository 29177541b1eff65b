import type { AccountSession } from '../../api/AccountSession';
import type { SignedIn } from '../Shell';

/**
 * A hook that runs from sign-in to sign-out, whatever page is shown. Each sign-in starts it anew; what it
 * starts, it ends in the effect's return.
 */
export type SignedInService = (login: SignedIn & { session: AccountSession }) => void;
