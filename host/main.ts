import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isForeignPrivateUrl } from '../contracts/values/addresses';
import { STORED_KEY_PREFIXES } from '../contracts/values/storedKeys';
import { filesPath, startDesktop } from '../desktop/startDesktop';
import { isLockedByAnotherUser, singleInstanceLock } from '../desktop/system/singleInstanceLock';
import { standardFolder } from '../desktop/system/standardFolders';
import { productName, releaseVersion, version } from '../package.json';
import { cloudApiBaseUrl } from './cloud/cloudApiBaseUrl';
import { readDevelopmentService } from './cloud/developmentService';
import { debuggingPort } from './start/debuggingPort';
import { evaluateIsolatedQaStartup } from './start/isolatedQaStartup';
import { pageObject } from './start/pageObject';
import { reportFailedStart } from './start/reportFailedStart';
import { readStartFlags } from './start/startFlags';
import { prepareUserDataFolder } from './start/userDataFolder';
import { windowLayouts } from './start/window/windowLayouts';
import { windowTitle } from './start/windowTitle';

/** Set by the build: true in the packaged client. */
declare const PACKAGED: boolean;
/** The service that a release was built for; may be empty. */
declare const RELEASE_SERVICE: string;
/** The domain of that service's object storage; may be empty. */
declare const RELEASE_STORAGE_DOMAIN: string;

/** The journals of paid requests live in this origin's storage, so it must never change. */
const startDocument = 'http://orvanta.localhost/';

if (PACKAGED) process.on('uncaughtException', reportFailedStart);

// Pictures and files share these threads, four by default: six tiles are cut at once, and journals are still written.
// It counts only before the first file is read in the background, which is why the host is built as CommonJS.
process.env.UV_THREADPOOL_SIZE ??= '8';

void start().then(() => process.off('uncaughtException', reportFailedStart));

async function start(): Promise<void> {
  const { env: environment, platform, argv: commandLine } = process;
  const applicationData = standardFolder('applicationData');
  const flags = readStartFlags({ packaged: PACKAGED, platform, applicationName: productName, environment });
  const isolated = evaluateIsolatedQaStartup({
    packaged: PACKAGED,
    environment,
    commandLine,
    applicationData,
  });
  const userData = prepareUserDataFolder({ flags, isolated, environment, applicationData });

  // A second start ends here. The browser must not start either: it would open a window in the first one.
  if (!(await singleInstanceLock(userData))) {
    if (!isLockedByAnotherUser(userData)) process.exit(0);
    throw new Error('这台电脑的另一位用户正在运行的程序妨碍了启动，请其退出程序或注销后重试');
  }

  const developmentService = readDevelopmentService(environment, PACKAGED);
  const serviceAddress = cloudApiBaseUrl(environment, developmentService, RELEASE_SERVICE);
  const pageServer = PACKAGED ? '' : flags.devServerUrl;
  const pagesFolder = fileURLToPath(new URL('../pages', import.meta.url));

  const desktop = await startDesktop({
    name: productName,
    userData,
    origin: startDocument,
    pages: pageServer ? { server: pageServer } : { folder: pagesFolder },
    object: pageObject({
      platform,
      macNativeControls: platform === 'darwin',
      clientEditionLabel: flags.clientEditionLabel.trim(),
      filesPath,
      apiBaseUrl: serviceAddress,
      practiceLogin: developmentService?.login ?? null,
      developmentPage: PACKAGED ? null : (environment.ORVX_DEV_PAGE ?? ''),
    }),
    storedKeys: [...STORED_KEY_PREFIXES],
    editLabels: { cut: '剪切', copy: '复制', paste: '粘贴', selectAll: '全选' },
    size: windowLayouts.others.auth.size,
    mappedHost: developmentService ?? undefined,
    refuses: (address) => isForeignPrivateUrl(address, serviceAddress),
    developerTools: !PACKAGED,
    debuggingPort: PACKAGED ? undefined : debuggingPort(commandLine),
  });

  // The host's own modules load while the browser starts; any earlier, they would delay its launch.
  const { startHost } = await import('./start/startHost');
  await startHost(desktop, {
    flags,
    isolated,
    packaged: PACKAGED,
    userData,
    title: windowTitle(flags.clientEditionLabel, { version, releaseVersion }),
    iconPath: join(pagesFolder, 'icons', 'orvanta.png'),
    startDocument,
    fromPageServer: pageServer !== '',
    cloudApiBaseUrl: serviceAddress,
    storageDomain: environment.ORVX_STORAGE_DOMAIN?.trim() || RELEASE_STORAGE_DOMAIN,
    developmentService,
    developmentBridgePort:
      !PACKAGED && environment.ORVX_DEV_BRIDGE_PORT ? Number(environment.ORVX_DEV_BRIDGE_PORT) : null,
  });
}
