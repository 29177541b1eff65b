/*
 * Lets a main account list, create, limit and close its subaccounts. The `route` helper puts a
 * role check before each handler, so the handlers themselves rely on the caller being a main
 * account. Lookups start from `ownSubaccounts`, which leaves out the subaccounts billed to another
 * account. Limits arrive as points, are held as hundredths and go back out as points. Closing
 * marks the account and does not remove it, so closed subaccounts stay in the list.
 */
import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Account } from '../state/Accounts';
import { type Hundredths, toHundredths, toPoints } from '../state/points';

const PERMISSIONS = ['product_main', 'white_bg', 'buyer_show', 'video', 'batch', 'history', 'templates'];

/**
 * A null total limit means that there is none, so the remaining points are null as well. A limit
 * can be set below what was already spent: 150 points spent under a limit of 100 gives 0
 * remaining, not -50.
 */
const subaccountRecord = ({
  id,
  name,
  username,
  phone,
  permissions,
  totalLimit,
  spentInTotal,
  closed,
}: Account) => ({
  id,
  name,
  username,
  phone,
  workspace_permissions: permissions,
  total_point_limit: totalLimit === null ? null : toPoints(totalLimit),
  used_points: toPoints(spentInTotal),
  remaining_points: totalLimit === null ? null : toPoints(Math.max(0, totalLimit - spentInTotal)),
  status: closed?.status ?? 'active',
  disabled_at: closed?.status === 'disabled' ? closed.at : null,
  deleted_at: closed?.status === 'deleted' ? closed.at : null,
});

/**
 * Missing and null both mean no limit, while 0 is a valid limit. A numeric string such as "50" is
 * refused and not converted.
 */
function readLimit(points: unknown): Hundredths | null {
  if (points === null || points === undefined) return null;
  if (typeof points !== 'number' || points < 0)
    throw new Refusal('badRequest', 'a limit is a number of at least 0');
  return toHundredths(points);
}

const ownSubaccounts = ({ state, account }: SignedInCall) =>
  state.accounts.all.filter(({ role, billedTo }) => role === 'sub' && billedTo === account.id);

/**
 * A closed subaccount counts as unknown, so it can be neither closed again nor given a new limit.
 * The id is compared as text because the route parameter is text.
 */
function requestedSubaccount(call: SignedInCall): Account {
  const found = ownSubaccounts(call).find(({ id, closed }) => String(id) === call.params.id && !closed);
  if (!found) throw new Refusal('unknownRecord', call.params.id);
  return found;
}

function create({ state, account, body }: SignedInCall) {
  const username = text(body.username);
  const password = text(body.password);
  // Takes a list or a single value: `video` becomes a list of one. A missing value becomes an
  // empty list, which passes the check below.
  const permissions = [body.permissions ?? []].flat().map(String);
  if (!username || !password || !permissions.every((key) => PERMISSIONS.includes(key))) {
    throw new Refusal('badRequest', 'username, password or permissions');
  }
  return subaccountRecord(
    state.accounts.addSubaccount(account, {
      username,
      password,
      permissions,
      name: text(body.name, username),
      phone: text(body.phone),
      dailyLimit: readLimit(body.daily_point_limit),
      singleTaskLimit: readLimit(body.single_task_point_limit),
      totalLimit: readLimit(body.total_point_limit),
    }),
  );
}

function changeLimit(call: SignedInCall) {
  const subaccount = requestedSubaccount(call);
  subaccount.totalLimit = readLimit(call.body.total_point_limit);
  return subaccountRecord(subaccount);
}

/**
 * Makes the handler for one closing status; the same stamp is later shown as `deleted_at` or
 * `disabled_at`, depending on that status.
 */
const closeAs = (status: 'deleted' | 'disabled') => (call: SignedInCall) => {
  requestedSubaccount(call).closed = { status, at: call.state.clock.stamp() };
  return { success: true };
};

const route = (method: Route['method'], path: string, handle: (call: SignedInCall) => unknown): Route => ({
  method,
  path: `/account/subaccounts${path}`,
  form: 'wrappable',
  handle(call: SignedInCall) {
    if (call.account.role !== 'main') throw new Refusal('mainAccountOnly');
    return handle(call);
  },
});

export const subaccountRoutes: Route[] = [
  route('GET', '', (call) => ({ items: ownSubaccounts(call).map(subaccountRecord) })),
  route('POST', '', create),
  route('PATCH', '/:id', changeLimit),
  route('DELETE', '/:id', closeAs('deleted')),
  { ...route('PUT', '/:id', changeLimit), older: true },
  { ...route('POST', '/:id/delete', closeAs('deleted')), older: true },
  { ...route('POST', '/:id/disable', closeAs('disabled')), older: true },
];
