import { setTimeout as wait } from 'node:timers/promises';
import type { fetch } from 'undici';
import { asPlainObject } from '../../contracts/values/records';
import type { Page } from '../../desktop/Desktop';
import { transientStatuses } from './publicHttpAsset';
import { readReplyText } from './readReply';
import { timeLimit } from './timeLimit';

/** Which account a page is signed in with. Two bindings never share a snapshot, even of the same account. */
export interface AccountSnapshot {
  readonly actorId: number;
  /** "actor-" and the id. */
  readonly accountScope: string;
}

/** What an operation gets that acts with the user's login. */
export interface TrustedSession {
  readonly accessToken: string;
  /** Throws after a sign-out, a new sign-in or a navigation. Call it before every step with side effects. */
  assertCurrent(): void;
}

export class PlatformAccountSessionError extends Error {
  override readonly name = 'PlatformAccountSessionError';
  readonly code: string;

  constructor(code: string, cause?: unknown) {
    super(code, { cause });
    this.code = code;
  }
}

const TRANSPORT_FAILED = 'ACCOUNT_ME_TRANSPORT_FAILED';

interface Binding {
  readonly accessToken: string;
  /** Null while the token is being checked. */
  snapshot: AccountSnapshot | null;
}

interface Options {
  baseUrl: string;
  fetchAccountMe: typeof fetch;
  isTrustedSender(page: Page): boolean;
}

/** Waits between attempts to check a login. Were it given up, nothing could act for the account until the next sign-in. */
const RETRY_DELAYS_MS = [1_000, 3_000, 10_000, 30_000];
const LONGEST_DELAY_MS = 60_000;

export type PlatformAccountSession = ReturnType<typeof createPlatformAccountSession>;

/** Keeps the login of each trusted page, so that the host takes it from here and never from a request. */
export function createPlatformAccountSession({ baseUrl, fetchAccountMe, isTrustedSender }: Options) {
  const bindings = new WeakMap<Page, Binding>();

  const snapshot = (page: Page) => bindings.get(page)?.snapshot ?? null;

  function assertCurrent(page: Page, expected: AccountSnapshot): void {
    if (snapshot(page) !== expected) throw new PlatformAccountSessionError('SESSION_STALE');
  }

  async function check(page: Page, binding: Binding): Promise<AccountSnapshot> {
    for (let attempt = 0; ; attempt++) {
      try {
        return await readAccount(`${baseUrl}/account/me`, binding.accessToken, fetchAccountMe);
      } catch (error) {
        const isLost = error instanceof PlatformAccountSessionError && error.code === TRANSPORT_FAILED;
        if (!isLost) throw error;
        await wait(RETRY_DELAYS_MS[attempt] ?? LONGEST_DELAY_MS, undefined, { ref: false });
        if (bindings.get(page) !== binding) throw error;
      }
    }
  }

  return {
    snapshot,
    assertCurrent,

    /** Checks the token with the service. An earlier login of the page ends at once. */
    async bind(page: Page, accessToken: string): Promise<AccountSnapshot> {
      if (!isTrustedSender(page)) throw new PlatformAccountSessionError('UNTRUSTED_SENDER');
      if (!baseUrl) throw new PlatformAccountSessionError('INVALID_CONFIGURATION');
      const binding: Binding = { accessToken, snapshot: null };
      bindings.set(page, binding);
      try {
        const account = await check(page, binding);
        if (bindings.get(page) !== binding) throw new PlatformAccountSessionError('SESSION_STALE');
        binding.snapshot = account;
        return account;
      } catch (error) {
        if (bindings.get(page) === binding) bindings.delete(page);
        throw error;
      }
    },

    /** Runs an operation with the login, and drops its result when the login changed meanwhile. */
    async withSession<Result>(
      page: Page,
      expected: AccountSnapshot,
      operation: (session: TrustedSession) => Result | Promise<Result>,
    ): Promise<Result> {
      assertCurrent(page, expected);
      const accessToken = bindings.get(page)?.accessToken ?? '';
      const result = await operation({ accessToken, assertCurrent: () => assertCurrent(page, expected) });
      assertCurrent(page, expected);
      return result;
    },

    clear(page: Page): void {
      bindings.delete(page);
    },
  };
}

async function readAccount(
  address: string,
  accessToken: string,
  fetchAccountMe: typeof fetch,
): Promise<AccountSnapshot> {
  if (typeof accessToken !== 'string' || !/^[\x21-\x7e]+$/.test(accessToken)) {
    throw new PlatformAccountSessionError('INVALID_ACCESS_TOKEN');
  }
  let reply: unknown;
  try {
    const headers = { authorization: `Bearer ${accessToken}` };
    const answer = await fetchAccountMe(address, { headers, signal: timeLimit(30_000) });
    if (!answer.ok) {
      const isRefused = answer.status < 500 && !transientStatuses.has(answer.status);
      throw new PlatformAccountSessionError(isRefused ? 'ACCOUNT_ME_REFUSED' : TRANSPORT_FAILED);
    }
    reply = JSON.parse(await readReplyText(answer));
  } catch (error) {
    if (error instanceof PlatformAccountSessionError) throw error;
    throw new PlatformAccountSessionError(TRANSPORT_FAILED, error);
  }
  const envelope = asPlainObject(reply);
  // An outage can also be reported with status 200.
  if (/^5\d\d/.test(String(envelope.code))) throw new PlatformAccountSessionError(TRANSPORT_FAILED);
  const id = asPlainObject(envelope.data ?? envelope).actor_user_id;
  if (typeof id !== 'number' || !Number.isSafeInteger(id) || id < 1) {
    throw new PlatformAccountSessionError('ACCOUNT_ME_INVALID');
  }
  return { actorId: id, accountScope: `actor-${id}` };
}
