import type { AccountSession } from '../../api/AccountSession';
import type { RootStore, SignedIn } from '../RootStore';

/**
 * A hook that runs from sign-in to sign-out, whichever page is shown. Each sign-in remounts it; effects must clean up.
 */
export type SignedInService = (login: SignedIn & { session: AccountSession; root: RootStore }) => void;
