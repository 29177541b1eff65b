import { accountCalls } from './accountCalls';
import { generationV2Calls } from './generationV2Calls';
import { legacyCalls } from './legacyCalls';
import { type ConnectionOptions, connectService } from './ServiceConnection';
import { supportCalls } from './supportCalls';
import { uploadCalls } from './uploadCalls';

/** The pages' only gateway to the service: one method an endpoint, made for one login. */
export function createApiClient(options?: ConnectionOptions) {
  const service = connectService(options);
  return {
    ...accountCalls(service),
    ...supportCalls(service),
    ...generationV2Calls(service),
    ...legacyCalls(service),
    ...uploadCalls(service),
  };
}

export type ApiClient = ReturnType<typeof createApiClient>;

/** For everything before the login. */
export const publicApi = createApiClient();
