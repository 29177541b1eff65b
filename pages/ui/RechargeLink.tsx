import { createContext, use } from 'react';
import type { Wallet } from '../../contracts/values/points';
import { LinkButton } from './LinkButton';
import type { MessageReason } from './Tone';

interface RechargePlace {
  label: string;
  open(wallet: Wallet): void;
}

/** Where the user can do something about missing points. Without a provider, messages have no link. */
export const RechargeContext = createContext<RechargePlace | null>(null);

/** Which points the work of an area costs. */
export const WalletContext = createContext<Wallet>('image');

interface RechargeLinkProps {
  reason?: MessageReason;
  /** Defaults to that of the area. */
  wallet?: Wallet;
}

/** Follows a message, and shows nothing unless the points don't suffice. */
export function RechargeLink({ reason, wallet }: RechargeLinkProps) {
  const place = use(RechargeContext);
  const ofArea = use(WalletContext);
  if (!place || reason !== 'points') return null;
  return <LinkButton onClick={() => place.open(wallet ?? ofArea)}>{place.label}</LinkButton>;
}
