/*
 * Connects the pairing rules of `createExtensionPairing` to the desktop: its dialogs, the file of
 * approved extensions and the application menu. At start, the stored origins are loaded into the
 * host's approved set, which the bridge consults for each request. A new extension is added after
 * the user's consent and a successful save, and the menu entry revokes all of them together.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { asArray } from '../../../contracts/values/records';
import type { HostContext } from '../../bridge/HostContext';
import { queuePerKey, replaceFile } from '../../files/replaceFile';
import { hotCollectorBridgeApprovedOrigins } from '../collectorSession';
import { createExtensionPairing, type ExtensionPairing } from './createExtensionPairing';

/**
 * Matches the whole origin, so neither a website nor an address with a path passes.
 */
export const isExtensionOrigin = (origin: unknown): origin is string =>
  typeof origin === 'string' && /^chrome-extension:\/\/[a-p]{32}$/.test(origin);

const pairingsPath = (host: HostContext): string =>
  join(host.userData, 'hot_collector_paired_extensions_v1.json');

/**
 * One pairing per host, because the open dialog and the recent refusals are kept inside it. A new
 * one for each request would forget both.
 */
const pairings = new WeakMap<HostContext, ExtensionPairing>();

function hotCollectorPairing(host: HostContext): ExtensionPairing {
  const path = pairingsPath(host);
  const pairing =
    pairings.get(host) ??
    createExtensionPairing(hotCollectorBridgeApprovedOrigins(host), {
      confirm: (origin) => confirmPairing(host, origin),
      // The list is built when the queued write starts, not when it is requested, so a write that
      // waited can't bring back origins revoked meanwhile.
      persist: (origins) => queuePerKey(path, () => replaceFile(path, JSON.stringify(origins()))),
    });
  pairings.set(host, pairing);
  return pairing;
}

export const requestBridgePairing = (host: HostContext, origin: string): Promise<void> =>
  hotCollectorPairing(host).request(origin);

/** Loads the approved extensions and adds the shortcut that revokes them. After a damaged file they pair again. */
export async function initializeBridgePairing(host: HostContext): Promise<void> {
  // A missing file, as on the first run, and unreadable JSON both give an empty list.
  const stored: unknown = await readFile(pairingsPath(host), 'utf8')
    .then(JSON.parse)
    .catch(() => []);
  for (const origin of asArray(stored).filter(isExtensionOrigin))
    hotCollectorBridgeApprovedOrigins(host).add(origin);
  let isOpen = false;
  host.desktop.menus.addApplicationEntry({
    label: '管理或撤销配对…',
    accelerator: 'CommandOrControl+Shift+P',
    async run() {
      // Pressing the shortcut again while the dialog is open does nothing. The flag is reset even
      // when the dialog fails, or the entry would stay dead.
      if (isOpen) return;
      isOpen = true;
      await managePairings(host).finally(() => {
        isOpen = false;
      });
    },
  });
}

async function confirmPairing(host: HostContext, origin: string): Promise<boolean> {
  const answer = await host.desktop.dialogs.message({
    kind: 'warning',
    title: '确认采集扩展配对',
    message: '只允许你信任的采集扩展连接Orvanta。',
    detail: [
      `扩展 ID：${origin.slice(-32)}`,
      '',
      '请与 Chrome 扩展管理页面中的 ID 核对。客户端不能验证其发布者身份。配对后该扩展可使用当前账号的采集授权写入本地爆款库并同步云端。',
      '可按 Ctrl+Shift+P 管理或撤销配对。',
    ].join('\n'),
    buttons: ['拒绝', '信任并配对'],
    safeButton: 0,
  });
  // The index of the second button. Any other answer counts as a refusal.
  return answer === 1;
}

async function managePairings(host: HostContext): Promise<void> {
  const { dialogs } = host.desktop;
  // Whoever opens this may be looking for an extension that was refused by mistake.
  hotCollectorPairing(host).forgetRefusals();
  const answer = await dialogs.message({
    kind: 'question',
    title: '采集扩展配对',
    message: '已配对的采集扩展',
    detail:
      [...hotCollectorBridgeApprovedOrigins(host)].join('\n') ||
      '暂无配对扩展。请从可信采集扩展重新连接以发起配对。',
    buttons: ['关闭', '撤销全部配对'],
    safeButton: 0,
  });
  if (answer !== 1) return;
  // The approvals in memory are gone before the file is written. If that write fails, the old file
  // remains and would be loaded at the next start, hence the request to revoke again.
  await hotCollectorPairing(host)
    .revoke()
    .catch(() =>
      dialogs.message({
        kind: 'error',
        title: '撤销配对失败',
        message: '本次连接已拒绝，请检查本机数据目录写入权限后重新撤销配对。',
      }),
    );
}
