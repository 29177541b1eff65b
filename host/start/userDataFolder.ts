import { existsSync, mkdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { IsolatedQaStartup } from './isolatedQaStartup';
import type { Environment, StartFlags } from './startFlags';

interface Start {
  flags: StartFlags;
  isolated: IsolatedQaStartup | null;
  environment: Environment;
  applicationData: string;
}

/**
 * Chooses and creates the user-data folder. A development build has its own, so that it can run beside an installed
 * release; if that can't be created, it uses the standard one.
 */
export function prepareUserDataFolder(start: Start): string {
  const standard = join(start.applicationData, 'Orvanta');
  if (start.flags.isInstalledV6Dev) return make(reviewBuildFolder(start.environment));
  if (start.isolated) return make(start.isolated.userData);
  if (!start.flags.isDev) return make(standard);
  try {
    return make(join(start.applicationData, developmentFolderName(start.environment.ORVX_DEV_PROFILE)));
  } catch (error) {
    console.warn('[orvx-dev] failed to configure isolated userData', error);
    return make(standard);
  }
}

function developmentFolderName(profile = ''): string {
  return /^[a-z0-9-]{1,48}$/.test(profile) ? `Orvanta-dev-${profile}` : 'Orvanta-dev';
}

/** The folder is on a removable disk. Creating it while the disk is absent would start with empty data. */
function reviewBuildFolder(environment: Environment): string {
  const folder = environment.ORVX_V6_USER_DATA ?? '';
  if (!isAbsolute(folder) || !existsSync(folder)) {
    throw new Error(
      `请连接 V6 开发版的数据磁盘：ORVX_V6_USER_DATA 指定的文件夹不存在（${folder || '未设置'}）`,
    );
  }
  return folder;
}

function make(folder: string): string {
  mkdirSync(folder, { recursive: true });
  return folder;
}
