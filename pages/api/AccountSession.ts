import { contentFieldText, recordText } from '../../contracts/values/fieldText';
import { parsePointNumber, type Wallet } from '../../contracts/values/points';
import { asPlainObject } from '../../contracts/values/records';
import { type AccountScope, accountScopeOf, isCurrentAccountScope } from '../base/accountScope';

/** The signed-in account, as the login answered it. The balance and check replies are merged into it. */
export interface AccountSession {
  access_token: string;
  actor_user_id: number;
  actor_user_name?: string;
  /** "main" or "owner" for a main account, "sub" or "subaccount" for a sub-account. */
  role?: string;
  billing_account_id?: number | string;
  billing_account_name?: string;
  /** Feature keys; "*" means all. */
  permissions?: string[];
  next_check_after_seconds?: number;
  image_remaining_balance?: number | string | null;
  billing_account_balance?: number | string | null;
  video_remaining_balance?: number | string | null;
  video_valid_until?: string | null;
  today_used?: number | string | null;
  daily_point_limit?: number | string | null;
  single_task_point_limit?: number | string | null;
  phone?: string;
  username?: string;
}

/** Merges a reply about the account, unless the account changed meanwhile or the reply is another one's. */
export function mergeSessionProfile(
  session: AccountSession | null,
  reply: unknown,
  scope: AccountScope,
): AccountSession | null {
  if (!session || !isCurrentAccountScope(scope) || accountScopeOf(session) !== scope.accountScope)
    return session;
  const profile = asPlainObject(reply);
  if ('actor_user_id' in profile && accountScopeOf(profile) !== scope.accountScope) return session;
  const { access_token, actor_user_id } = session;
  return { ...session, ...profile, access_token, actor_user_id };
}

/** @public */
export const accountDisplayName = (actor: { kind: string; displayName: string }): string =>
  actor.kind === 'main' ? '主账号' : actor.displayName;

/** The number when it is whole, so that a half-typed one is not passed on. */
export const phoneParam = (text: string): string => (/^\d{6,}$/.test(text.trim()) ? text.trim() : '');

export const accountPhoneCandidate = (account: unknown): string =>
  phoneParam(
    contentFieldText(asPlainObject(account).actor_user_name) || recordText(account, ['phone', 'username']),
  );

/** The phone number that the account's web pages are opened with. */
export const sessionPhoneParam = (session: AccountSession | null): string =>
  phoneParam(session?.actor_user_name ?? '');

export const isSubaccount = ({ role }: AccountSession): boolean => /^sub(?:account)?$/i.test(role ?? '');

type Balance = number | string | undefined;

/** What a sub-account may still spend today; null without a daily limit. */
export function leftToday(account: AccountSession | null | undefined): number | null {
  const limit = account && isSubaccount(account) ? parsePointNumber(account.daily_point_limit) : null;
  return limit === null ? null : Math.max(0, limit - (parsePointNumber(account?.today_used) ?? 0));
}

/** A sub-account sees the main account's balance, of which it may spend no more than its own limit leaves. */
function spendable(account: AccountSession | null | undefined, balance: Balance | null): Balance {
  const today = leftToday(account);
  const all = parsePointNumber(balance);
  return today === null || all === null ? (balance ?? undefined) : Math.min(all, today);
}

/** Older accounts name only one balance. */
export const imageRemainingBalance = (account: AccountSession | null | undefined): Balance =>
  spendable(account, account?.image_remaining_balance ?? account?.billing_account_balance);

export const videoRemainingBalance = (account: AccountSession | null | undefined): Balance =>
  spendable(account, account?.video_remaining_balance);

/** Whose balance a record belongs to; nothing for an unknown wallet. */
export function walletTypeOf(value: unknown): Wallet | undefined {
  if (value === undefined || value === null || value === '') return 'image';
  return value === 'image' || value === 'video' ? value : undefined;
}
