import { accountCalls } from './accountCalls';
import { type ConnectionOptions, connectService } from './ServiceConnection';
import { supportCalls } from './supportCalls';

/** The pages' only gateway to the service: one method an endpoint, made for one login. */
export function createApiClient(options?: ConnectionOptions) {
  const service = connectService(options);
  return { ...accountCalls(service), ...supportCalls(service) };
}

export type ApiClient = ReturnType<typeof createApiClient>;

/** For everything before the login. */
export const publicApi = createApiClient();
