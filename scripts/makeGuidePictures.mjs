// Takes the pictures of the in-app guide and of the README from the real client. Run it when screens have changed.
// Usage: node scripts/makeGuidePictures.mjs
import { join } from 'node:path';
import { build } from './build.mjs';
import { importTypeScript } from './importTypeScript.mjs';
import { projectRoot } from './projectRoot.mjs';
import { startVirtualDisplay } from './virtualDisplay.mjs';

await build(['host', 'service', 'resources', 'pages']);
process.env.DISPLAY = (await startVirtualDisplay()).display;
const { takeGuidePictures } = await importTypeScript(join(projectRoot, 'scripts/walk/guidePictures.ts'));
await takeGuidePictures();
process.exit();
