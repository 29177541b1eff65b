import type { Subject } from '../Subject';
import { omniCapability } from './omni';

export const videoSubject: Subject = {
  routes: [
    {
      method: 'GET',
      path: '/client/video/capabilities',
      form: 'bare',
      handle: () => ({ capabilities: [omniCapability] }),
    },
  ],
};
