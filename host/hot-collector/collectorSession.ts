import type { HostContext } from '../bridge/HostContext';

export const SESSION_CHANGED_MESSAGE = '采集账号或扩展配对已变更，请重新发起操作';
export const NOT_LOGGED_IN_MESSAGE = '请先登录Orvanta软件';

/** The login and pairing that an operation started with. The operation checks them again after every wait. */
export interface HotCollectorSession {
  readonly host: HostContext;
  /** Empty when nobody is signed in. */
  readonly token: string;
  readonly generation: number;
  /** The paired extension that made the request, if any. */
  readonly origin?: string;
}

interface CollectorState {
  token: string;
  generation: number;
  readonly approvedOrigins: Set<string>;
}

const states = new WeakMap<HostContext, CollectorState>();

function stateOf(host: HostContext): CollectorState {
  const state = states.get(host) ?? { token: '', generation: 0, approvedOrigins: new Set() };
  states.set(host, state);
  return state;
}

export const hotCollectorBridgeApprovedOrigins = (host: HostContext): Set<string> =>
  stateOf(host).approvedOrigins;

/** Stops every running operation at its next check, even when the token is unchanged. */
export function setHotCollectorLogin(host: HostContext, accessToken: unknown): void {
  const state = stateOf(host);
  state.generation += 1;
  state.token = typeof accessToken === 'string' ? accessToken : '';
}

export function captureHotCollectorSession(host: HostContext): HotCollectorSession {
  const { token, generation } = stateOf(host);
  return { host, token, generation };
}

export function isHotCollectorSessionCurrent({ host, generation, origin }: HotCollectorSession): boolean {
  const state = stateOf(host);
  return generation === state.generation && (origin === undefined || state.approvedOrigins.has(origin));
}

export function assertHotCollectorSessionCurrent(session: HotCollectorSession): void {
  if (!isHotCollectorSessionCurrent(session)) throw new Error(SESSION_CHANGED_MESSAGE);
}
