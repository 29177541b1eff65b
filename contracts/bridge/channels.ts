import { mergeUnique } from '../values/mergeUnique';
import { agentAccessChannels } from './agentAccessChannels';
import { agentChannels, agentEvents } from './agentChannels';
import { assetChannels } from './assetChannels';
import { cloudChannels } from './cloudChannels';
import { hotCollectorChannels } from './hotCollectorChannels';
import { poseChannels } from './poseChannels';
import { programChannels, programEvents } from './programChannels';
import { resultChannels } from './resultChannels';
import { templateChannels } from './templateChannels';
import { videoChannels, videoEvents } from './videoChannels';

/**
 * Every call that a page can make to the host. The keys are the members of `orvanta`; the texts are the
 * names under which the calls travel.
 *
 * Arguments and replies are copied: plain records, lists, texts, numbers and bytes. The host validates what pages
 * send, whatever the types promise. Bytes are a `Uint8Array`; pages may pass a `Blob` instead (see `PageBridge`).
 */
export const channels = mergeUnique(
  agentAccessChannels,
  agentChannels,
  assetChannels,
  cloudChannels,
  hotCollectorChannels,
  poseChannels,
  programChannels,
  resultChannels,
  templateChannels,
  videoChannels,
);

/** Events that the host sends to pages. The keys are the members of `orvanta` that subscribe. */
export const bridgeEvents = mergeUnique(agentEvents, programEvents, videoEvents);
