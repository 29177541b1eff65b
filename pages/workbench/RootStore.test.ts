// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createApiClient } from '../api/ApiClient';
import { RootStore } from './RootStore';

type Listener = (payload: Record<string, string>) => void;

/** Records calls to the host and emits its events. */
let told: string[];
let notices: Record<string, Listener>;

beforeEach(() => {
  told = [];
  notices = {};
  const subscribe = (name: string) => (listener: Listener) => {
    notices[name] = listener;
    return () => delete notices[name];
  };
  const answer = (name: string) => async (argument?: unknown) => {
    told.push([name, argument].filter((part) => typeof part === 'string').join(' '));
    return { ok: true, status: 200, body: '{}' };
  };
  vi.stubGlobal('orvanta', {
    apiRequest: answer('request'),
    clearRememberedLogin: answer('forget'),
    platformAccountSession: { bind: answer('bind'), clear: answer('clear') },
    onRegisterSuccess: subscribe('registered'),
    onPasswordSuccess: subscribe('password'),
    onNavigatePage: subscribe('navigate'),
  });
  localStorage.clear();
});
afterEach(() => {
  root.signOut();
  vi.unstubAllGlobals();
});

let root: RootStore;
const login = (id: number) => ({ access_token: `token-${id}`, actor_user_id: id });
function start(id: number) {
  root = new RootStore();
  root.listen();
  root.signIn(login(id), createApiClient);
  return root;
}

it('keeps nothing of an account for the next', () => {
  start(1).navigateTo('history');
  root.openVideoTools({ tool: 'trim' }, 'domestic');
  root.applySmartScript({ scriptText: '镜头 1', imageRefs: [], settings: {} }, 'domestic');
  root.signIn(login(2), createApiClient);
  expect(root.getState()).toMatchObject({
    navigation: { page: 'dashboard', kept: [{ page: 'dashboard' }] },
    videoToolsRequests: {},
    smartScripts: {},
  });
  expect(told.filter((call) => call.startsWith('bind'))).toEqual(['bind token-1', 'bind token-2']);
  expect(root.getState().signedIn?.account.getState().session.actor_user_id).toBe(2);
});

it('returns from the account pages to the sign-in screen', () => {
  start(1);
  notices.registered?.({ phone: '13800138000' });
  expect(root.getState().auth).toMatchObject({ phone: '13800138000', notice: { text: '注册成功，请登录' } });
  expect(root.getState().signedIn).not.toBeNull();

  notices.password?.({ scene: 'change_password', phone: '' });
  expect(root.getState().auth).toMatchObject({ phone: '', notice: { text: '密码已修改，请重新登录' } });
  expect(root.getState().signedIn).toBeNull();
  expect(told).toContain('forget');
});

it('opens subtitle erasing as a tool of the tools page', () => {
  start(1).navigateTo('video_subtitle_erase');
  const first = root.getState().videoToolsRequests.domestic;
  expect(first).toMatchObject({ tool: 'erase_standard' });
  notices.navigate?.({ page: 'video_subtitle_erase' });
  expect(root.getState().videoToolsRequests.domestic?.id).not.toBe(first?.id);
  notices.navigate?.({ page: 'product_main_ai' });
  expect(root.getState().navigation.page).toBe('video_subtitle_erase');
});
