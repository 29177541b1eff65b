/*
 * Puts the pose functions behind the host's channels. Transfers and depth operations are wrapped
 * so that withTrustedAccount stands between the caller and the work. A transfer gets the account,
 * the cloud settings and its own time limit; a depth operation gets just the payload, and the
 * three of them share one service, closed before the desktop process quits.
 */
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { channels } from '../../contracts/bridge/channels';
import { asPlainObject } from '../../contracts/values/records';
import { transferLimitMs } from '../../contracts/values/transferLimitMs';
import type { CallSender } from '../../desktop/Desktop';
import type { HostContext } from '../bridge/HostContext';
import { withTrustedAccount } from '../bridge/withTrustedAccount';
import { timeLimit } from '../cloud/timeLimit';
import { createPoseDepthBridge } from './createPoseDepthBridge';
import { createPoseDepthService } from './createPoseDepthService';
import { downloadPoseMannequin } from './downloadPoseMannequin';
import { downloadPoseAsset, downloadPoseTemplate, uploadPoseAsset } from './poseAssets';
import { registerPoseResourceProtocol } from './poseResources';
import type { PoseTransferContext } from './poseTransfer';

const TRANSFER_TIMEOUT_MS = 120_000;

/** Beside the folder of the built host: `dist/resources/pose`, or `resources/pose` in a packaged client. */
const defaultResourceFolder = () => fileURLToPath(new URL('../resources/pose', import.meta.url));

export function registerPoseChannels(host: HostContext, resourceFolder = defaultResourceFolder()): void {
  registerPoseResourceProtocol(host, resourceFolder);
  registerPoseTransfers(host);
  registerPoseDepthHandlers(host, resourceFolder);
}

function registerPoseTransfers(host: HostContext): void {
  // Read once at registration: the transfers keep these values even if host.cloud is given others
  // later.
  const { cloudApiBaseUrl: baseUrl, fetch, storageDomain, developmentHost } = host.cloud;
  const guarded =
    <Result>(transfer: (payload: unknown, context: PoseTransferContext) => Promise<Result>) =>
    (sender: CallSender, payload: unknown) =>
      withTrustedAccount(host, sender, (account) => {
        const { bytes } = asPlainObject(payload);
        // Counts 0 unless the payload carries a Uint8Array, so the length of a string or plain
        // array is not taken for a byte count.
        const sent = bytes instanceof Uint8Array ? bytes.length : 0;
        // Made inside the callback, so the time starts with each call. One signal made at
        // registration would run out for all later transfers.
        const signal = timeLimit(transferLimitMs(sent, TRANSFER_TIMEOUT_MS));
        // The account is spread first, so the host's own values win over account fields of the
        // same name.
        return transfer(payload, { ...account, baseUrl, fetch, storageDomain, developmentHost, signal });
      });
  host.handleFrom(channels.poseUploadAsset, guarded(uploadPoseAsset));
  host.handleFrom(channels.poseDownloadAsset, guarded(downloadPoseAsset));
  host.handleFrom(channels.poseDownloadTemplate, guarded(downloadPoseTemplate));
  host.handleFrom(channels.poseDownloadMannequin, guarded(downloadPoseMannequin));
}

function registerPoseDepthHandlers(host: HostContext, resourceFolder: string): void {
  const service = createPoseDepthService(join(resourceFolder, 'depth_small_quant.onnx'));
  const bridge = createPoseDepthBridge(service);
  const guarded =
    <Result>(operation: (payload: unknown) => Promise<Result>) =>
    (sender: CallSender, payload: unknown) =>
      withTrustedAccount(host, sender, () => operation(payload));
  // The bridge's functions are passed on without their object, so they must work without "this".
  host.handleFrom(channels.poseInspect, guarded(bridge.inspect));
  host.handleFrom(channels.poseAssess, guarded(bridge.assess));
  host.handleFrom(channels.posePrepareDepth, guarded(bridge.prepareDepth));
  host.desktop.process.beforeQuit(() => void service.close());
}
