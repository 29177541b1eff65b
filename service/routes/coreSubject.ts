import type { Subject } from '../Subject';
import { namedScenarios } from '../scenarios/namedScenarios';
import { accountRoutes } from './account';
import { coreControls } from './coreControls';
import { fileRoutes } from './files';
import { generationRoutes } from './generation';
import { generationV2Routes } from './generationV2';
import { noticeRoutes } from './notices';
import { storageRoutes, uploadRoutes } from './uploads';
import { versionRoutes } from './version';
import { webPageRoutes } from './webPages';

/** Login, notices, uploads, image generation and files: what the other subjects build on. */
export const coreSubject: Subject = {
  routes: [
    ...accountRoutes,
    ...noticeRoutes,
    ...versionRoutes,
    ...webPageRoutes,
    ...uploadRoutes,
    ...generationV2Routes,
    ...generationRoutes,
    ...fileRoutes,
  ],
  storageRoutes,
  scenarios: namedScenarios,
  controls: coreControls,
};
