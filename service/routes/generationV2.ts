import { readCapabilities } from '../capabilities/readCapabilities';
import type { Route } from '../http/Call';

const capabilities = readCapabilities();

export const generationV2Routes: Route[] = [
  {
    method: 'GET',
    path: '/client/generation-v2/capabilities',
    form: 'bare',
    handle: () => capabilities,
  },
];
