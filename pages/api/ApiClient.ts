import { accountCalls } from './calls/accountCalls';
import { agentAccessCalls } from './calls/agentAccessCalls';
import { agentRuntimeCalls } from './calls/agentRuntimeCalls';
import { canvasCalls } from './calls/canvasCalls';
import { contentCalls } from './calls/contentCalls';
import { digitalHumanCalls } from './calls/digitalHumanCalls';
import { ecommerceSetCalls } from './calls/ecommerceSetCalls';
import { generationV2Calls } from './calls/generationV2Calls';
import { legacyCalls } from './calls/legacyCalls';
import { poseAssetCalls } from './calls/poseAssetCalls';
import { poseCalls } from './calls/poseCalls';
import { supportCalls } from './calls/supportCalls';
import { templateCalls } from './calls/templateCalls';
import { uploadCalls } from './calls/uploadCalls';
import { videoCalls } from './calls/videoCalls';
import { videoScriptCalls } from './calls/videoScriptCalls';
import { videoToolCalls } from './calls/videoToolCalls';
import { type ConnectionOptions, connectService } from './transport/ServiceConnection';

/** The pages' only gateway to the service: one method per endpoint, bound to one login. */
export function createApiClient(options?: ConnectionOptions) {
  const service = connectService(options);
  return {
    ...accountCalls(service),
    ...agentAccessCalls(service),
    ...agentRuntimeCalls(service),
    ...canvasCalls(service),
    ...contentCalls(service),
    ...digitalHumanCalls(service),
    ...ecommerceSetCalls(service),
    ...supportCalls(service),
    ...generationV2Calls(service),
    ...legacyCalls(service),
    ...poseAssetCalls(service),
    ...poseCalls(service),
    ...templateCalls(service),
    ...uploadCalls(service),
    ...videoCalls(service),
    ...videoScriptCalls(service),
    ...videoToolCalls(service),
  };
}

export type ApiClient = ReturnType<typeof createApiClient>;

/** For everything before the login. */
export const publicApi = createApiClient();
