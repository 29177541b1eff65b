import type { Desktop } from '../../desktop/Desktop';
import { createHostContext } from '../bridge/createHostContext';
import { TrustedSender } from '../bridge/trustedSender';
import type { DevelopmentService } from '../cloud/developmentService';
import { type LocalStep, logLocalStep } from '../cloud/logLocalStep';
import { maskText } from '../cloud/maskText';
import { openCloud } from '../cloud/openCloud';
import { optimizeWebAssembly } from '../cloud/optimizeWebAssembly';
import { initializeBridgePairing } from '../hot-collector/bridge/bridgePairing';
import { startHotCollectorBridge } from '../hot-collector/bridge/bridgeServer';
import { hostSubjects } from './hostSubjects';
import { type IsolatedQaStartup, runOptionalHostIntegrations } from './isolatedQaStartup';
import { DeepLinkDelivery } from './links/DeepLinkDelivery';
import { orvxProtocol, protocolUrlFromArgv } from './links/deepLinks';
import { registerProgramChannels } from './registerProgramChannels';
import type { StartFlags } from './startFlags';
import { MainWindow } from './window/MainWindow';

export interface HostStart {
  flags: StartFlags;
  isolated: IsolatedQaStartup | null;
  packaged: boolean;
  userData: string;
  title: string;
  iconPath: string;
  /** The document that the main window shows, and the only one whose calls are trusted. */
  startDocument: string;
  fromPageServer: boolean;
  cloudApiBaseUrl: string;
  storageDomain: string;
  developmentService: DevelopmentService | null;
  /** Starts the extension bridge on this port (0: a free one), also in an isolated start. */
  developmentBridgePort: number | null;
}

/** Paid requests may be running from here on, so uncaught errors are logged and don't end the process. */
function logUncaughtErrors(log: (step: LocalStep) => void): void {
  for (const kind of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(kind, (error: unknown) => {
      console.error(error);
      const response = error instanceof Error ? error.message : String(error);
      log({ path: 'host-error', ok: false, status: 0, statusText: kind, response: maskText(response) });
    });
  }
}

/** Registers the channels while the browser starts, then opens the main window. */
export async function startHost(desktop: Desktop, start: HostStart): Promise<void> {
  const { flags, userData } = start;
  // Signals lead to the normal shutdown, so that nothing is cut off.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => desktop.process.quit());

  optimizeWebAssembly(false);

  const trusted = new TrustedSender();
  const log = (step: LocalStep) => void logLocalStep({ userData }, step);
  const mainWindow = new MainWindow({
    ...start,
    windows: desktop.windows,
    displays: desktop.displays,
    mac: process.platform === 'darwin',
    isDev: flags.isDev,
    trusted,
    log,
  });
  const host = createHostContext({
    desktop,
    cloud: openCloud({ ...start, isTrustedPage: (page) => trusted.isTrustedPlatformMainSender(page) }),
    trusted,
    userData,
    packaged: start.packaged,
    mainWindow: () => mainWindow.current(),
  });

  for (const register of Object.values(hostSubjects)) register(host);
  registerProgramChannels(host, mainWindow);
  host.answerOtherChannels();
  // Adds a shortcut, which works only in windows that are opened afterwards.
  await initializeBridgePairing(host);

  const links = new DeepLinkDelivery(() => mainWindow.current());
  const openWindow = () => mainWindow.createWindow(() => links.flush());
  // The browser updates itself, and may then show no window.
  void desktop.process.browserVersion().then(
    (response) => log({ path: 'browser', ok: true, status: 0, statusText: 'started', response }),
    () => {},
  );
  await openWindow();
  logUncaughtErrors(log);

  const registerProtocol = () => {
    // The review build leaves the scheme to the installed release.
    if (!flags.isInstalledV6Dev) desktop.process.registerScheme(orvxProtocol);
  };
  if (start.developmentBridgePort !== null) await startHotCollectorBridge(host, start.developmentBridgePort);
  const integrations = { startBridge: () => startHotCollectorBridge(host), registerProtocol };
  await runOptionalHostIntegrations(start.isolated, flags.isolatedCanvasPreview, integrations, log);
  const link = protocolUrlFromArgv(process.argv);
  if (link) links.handleProtocolUrl(link);
  desktop.process.onActivate(() => {
    if (desktop.windows.all().length === 0) void openWindow();
  });
}
