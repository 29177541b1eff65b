/*
 * Answers the page's calls for granting folders to an outside agent and for starting the agent's
 * connection. The handlers share one store for the grants and one bridge for the connection, both
 * created at registration. Each handler begins by taking the caller's login from trusted. The
 * folder handlers check that login again after their waits, while start hands the check on to the
 * code that carries out the runs.
 */
import { join } from 'node:path';
import { channels } from '../../contracts/bridge/channels';
import type { CallSender, SecretStorage } from '../../desktop/Desktop';
import { localAssetRoot } from '../assets/localAssetIndex';
import type { HostContext } from '../bridge/HostContext';
import { errorCode } from '../files/errorCode';
import { createExternalAgentBridge } from './createExternalAgentBridge';
import {
  createExternalAgentStore,
  type ExternalDirectoryGrant,
  type StoreCodec,
} from './createExternalAgentStore';
import { createExternalLocalExecutor } from './operations/createExternalLocalExecutor';
import { createExternalAgentUploader } from './uploads/createExternalAgentUploader';

/** What the user reads when a chosen folder can't be granted. */
const refusals: Record<string, string> = {
  INVALID_DIRECTORY: '不能授权整个磁盘，请选择其中的文件夹',
  PRIVATE_DIRECTORY: '这个文件夹保存着客户端自己的数据，不能授权；请选择资产库目录或其他文件夹',
  TOO_MANY_DIRECTORIES: '授权的文件夹已达 100 个，不能再添加，请使用其中已有的文件夹',
};

/**
 * Copies two fields only, so the rest of the grant doesn't reach the page.
 */
const publicDirectory = ({ id, name }: ExternalDirectoryGrant) => ({ id, name });

export function registerExternalAgentHandlers(host: HostContext, pollMs?: number): void {
  const { cloud, desktop, handleFrom } = host;
  const { externalAgent } = channels;
  const store = createExternalAgentStore(
    join(host.userData, 'external-agent'),
    protectedCodec(desktop.secrets),
    { userData: host.userData, library: localAssetRoot(host) },
  );
  const bridge = createExternalAgentBridge(cloud, store, pollMs);
  // The function is passed without its object, so it must work without "this".
  desktop.process.beforeQuit(bridge.stop);

  function trusted(sender: CallSender) {
    // A sender that the host refuses and a page without a login end in the same error.
    const snapshot = host.isTrusted(sender) && cloud.platformAccounts.snapshot(sender.page);
    if (!snapshot) throw new Error('请先登录当前设备');
    // Snapshots are compared by identity, so another object counts as a changed login even if its
    // content is equal. This needs snapshot to return the same object as long as the login stays.
    const assertCurrent = () => {
      if (!host.isTrusted(sender) || cloud.platformAccounts.snapshot(sender.page) !== snapshot)
        throw new Error('登录状态已变化');
    };
    return { snapshot, account: snapshot.accountScope, assertCurrent };
  }

  handleFrom(externalAgent.directories, async (sender) => {
    const { account, assertCurrent } = trusted(sender);
    const grants = await store.listDirectories(account);
    // The login may change while the store is read. Without this check, one account's folders
    // could be shown to the next.
    assertCurrent();
    return grants.map(publicDirectory);
  });

  handleFrom(externalAgent.selectDirectory, async (sender) => {
    const { account, assertCurrent } = trusted(sender);
    const { library } = await store.ownFolders();
    const [folder] = await desktop.dialogs.open({
      title: '允许助手读写的目录',
      kind: 'folder',
      defaultPath: library,
      owner: sender.window,
    });
    // The dialog can stay open for long, so the login is checked before the folder is granted to
    // the account taken at the start.
    assertCurrent();
    if (!folder) return null;
    // A code listed in refusals gets its own text, an error with a system code gets the general
    // one about an unreadable folder, and any other message is kept. The first error stays
    // attached as the cause.
    const grant = await store.addDirectory(account, folder).catch((cause: Error) => {
      throw new Error(refusals[cause.message] ?? (errorCode(cause) ? '无法读取这个文件夹' : cause.message), {
        cause,
      });
    });
    assertCurrent();
    return publicDirectory(grant);
  });

  handleFrom(externalAgent.revokeDirectory, async (sender, id) => {
    const { account, assertCurrent } = trusted(sender);
    await store.revokeDirectory(account, id);
    // The grant is already revoked at this point, so an error here doesn't bring it back.
    assertCurrent();
    return { ok: true as const };
  });

  handleFrom(externalAgent.start, async (sender, deviceId) => {
    const { snapshot, account, assertCurrent } = trusted(sender);
    try {
      return await cloud.platformAccounts.withSession(sender.page, snapshot, ({ accessToken }) => {
        // The uploader, the executor and the bridge get the same login data, so they act for one
        // account and share one assertCurrent.
        const login = { account, actorId: snapshot.actorId, deviceId, accessToken, assertCurrent };
        // The uploader has to come first, as the executor needs its upload and the bridge its
        // recover.
        const { upload, recover } = createExternalAgentUploader(cloud, store, login);
        const execute = createExternalLocalExecutor({ host, store, login, upload });
        return bridge.start({ ...login, execute, recoverUpload: recover });
      });
    } catch (cause) {
      // Any failure during the start reaches the user as this one message, with its reason kept in
      // the cause.
      throw new Error('本机连接未完成，请检查网络并重新登录后重试', { cause });
    }
  });
}

/**
 * Stores encrypted bytes as base64 text. decode undoes the steps of encode in reverse order: first
 * base64, then the encryption.
 */
function protectedCodec(secrets: SecretStorage): StoreCodec {
  // Asked at each use, so registration works without encryption. When it is unavailable, encode
  // and decode throw instead of falling back to plain text.
  async function available(): Promise<SecretStorage> {
    if (!(await secrets.available())) throw new Error('本机加密存储不可用');
    return secrets;
  }
  return {
    encode: async (text) => Buffer.from(await (await available()).encrypt(text)).toString('base64'),
    decode: async (stored) => (await available()).decrypt(Buffer.from(stored, 'base64')),
  };
}
