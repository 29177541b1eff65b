import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { POSE_RESOURCE_FILES, POSE_RESOURCE_SCHEME } from '../../contracts/pose/poseResources';
import type { HostContext } from '../bridge/HostContext';
import { isPathInside } from '../files/installFolders';

const LANDMARK_FOLDER = 'landmarks';

/** Comparing the whole text refuses queries, escapes, logins, ports and sub-folders alike. */
export function resolvePoseResource(method: string, address: string, resourceFolder: string): string {
  const isAskedFor = (file: string) => address === `${POSE_RESOURCE_SCHEME}://runtime/${file}`;
  const name = Object.values(POSE_RESOURCE_FILES).find(isAskedFor);
  if (method !== 'GET' || !name) throw new Error('POSE_RESOURCE_DENIED');
  return join(resourceFolder, LANDMARK_FOLDER, name);
}

/** Every refusal and failure is a 404, and so is a link that leads out of the folder. */
export function registerPoseResourceProtocol({ desktop }: HostContext, resourceFolder: string): void {
  desktop.files.serveScheme(POSE_RESOURCE_SCHEME, async (address, method = 'GET') => {
    try {
      const file = await realpath(resolvePoseResource(method, address, resourceFolder));
      return isPathInside(await realpath(join(resourceFolder, LANDMARK_FOLDER)), file) ? file : null;
    } catch {
      return null;
    }
  });
}
