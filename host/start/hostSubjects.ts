import { registerExternalAgentHandlers } from '../agents/registerExternalAgentHandlers';
import { registerAssetChannels } from '../assets/registerAssetChannels';
import type { HostContext } from '../bridge/HostContext';
import { registerCloudChannels } from '../cloud/registerCloudChannels';
import { registerHotCollectorChannels } from '../hot-collector/registerHotCollectorChannels';
import { registerPoseChannels } from '../pose/registerPoseChannels';
import { registerResultChannels } from '../results/registerResultChannels';
import { registerVideoChannels } from '../video/registerVideoChannels';

/** Each subject registers its own channels; a channel without a handler answers with one clear failure. Keep sorted. */
export const hostSubjects: Readonly<Record<string, (host: HostContext) => void>> = {
  agents: registerExternalAgentHandlers,
  assets: registerAssetChannels,
  cloud: registerCloudChannels,
  hotCollector: registerHotCollectorChannels,
  pose: registerPoseChannels,
  results: registerResultChannels,
  video: registerVideoChannels,
};
