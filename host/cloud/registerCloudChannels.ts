/*
 * Connects the channels that pages call to the cloud functions of the host. Each handler passes
 * `host` on, so the functions share its state and this code keeps none of its own. Most calls go
 * straight through; only the opening of external links is decided here. Besides the channels it
 * hooks into three other events: a page's document changing, requests under the service proxy's
 * path, and quitting.
 */
import { channels } from '../../contracts/bridge/channels';
import { hasHttpScheme } from '../../contracts/values/addresses';
import type { HostContext } from '../bridge/HostContext';
import { bindAccount, clearAccount } from './accountBinding';
import { agentStreamBridge } from './agentStreamBridge';
import { latestCompletedTaskId, readApiDiagnosticLog } from './diagnosticLog';
import { downloadBinary } from './downloadBinary';
import { downloadUpdatePackage } from './downloadUpdatePackage';
import { logOutfitEvent } from './logOutfitEvent';
import {
  clearRememberedLogin,
  readRememberedLogin,
  rememberedLoginStored,
  saveRememberedLogin,
} from './rememberedLogin';
import { sendApiRequest } from './sendApiRequest';
import { serviceProxy, serviceProxyPath } from './serviceProxy';
import { deleteTemplate, listTemplates, replaceTemplates, saveTemplate } from './templateFiles';

export function registerCloudChannels(host: HostContext): void {
  const { handle, handleFrom, cloud, desktop } = host;

  // Binding and clearing use `handleFrom`, since they also need the sender: an account belongs to
  // the page that bound it, not to the whole host.
  handleFrom(channels.platformAccountSession.bind, (sender, token) => bindAccount(host, sender, token));
  handleFrom(channels.platformAccountSession.clear, (sender) => clearAccount(host, sender));
  // A page that loads another document loses its account, so the new document has to bind one
  // itself.
  host.onDocumentChanged((page) => cloud.platformAccounts.clear(page));

  handle(channels.apiRequest, (request) => sendApiRequest(host, request));
  desktop.files.servePath(serviceProxyPath, serviceProxy(host));
  agentStreamBridge(host);
  handle(channels.downloadBinary, (request) => downloadBinary(host, request));
  handle(channels.downloadUpdatePackage, (request) => downloadUpdatePackage(host, request));

  handle(channels.diagnosticLog, () => readApiDiagnosticLog(host));
  handle(channels.latestCompletedTask, () => latestCompletedTaskId(host));
  handle(channels.outfitDiagnosticEvent, (event) => logOutfitEvent(host, event));

  // These three share one queue per login file, so calls in quick succession take effect in the
  // order they were made.
  handle(channels.readRememberedLogin, () => readRememberedLogin(host));
  handle(channels.saveRememberedLogin, (login) => saveRememberedLogin(host, login));
  handle(channels.clearRememberedLogin, () => clearRememberedLogin(host));
  // Signing in doesn't wait for the system's keyring, which may take seconds.
  desktop.process.beforeQuit(() => rememberedLoginStored(host));

  handle(channels.listTemplates, (scope) => listTemplates(host, scope));
  handle(channels.saveTemplate, (template, scope) => saveTemplate(host, template, scope));
  handle(channels.replaceTemplates, (templates, scope) => replaceTemplates(host, templates, scope));
  handle(channels.deleteTemplate, (id, scope) => deleteTemplate(host, id, scope));

  handle(channels.openExternal, async (address) => {
    // The type is checked at run time because the value comes from a page. Anything but a string
    // becomes empty text.
    const link = typeof address === 'string' ? address.trim() : '';
    // The scheme is checked on the trimmed text, and that same text is opened. A refused link
    // throws before the system's opener is reached.
    if (!hasHttpScheme(link)) throw new Error('invalid external link');
    await desktop.opener.openExternal(link);
  });
}
