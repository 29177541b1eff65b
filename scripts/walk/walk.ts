import { cpSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { launchClient } from '../../tests/client/launchClient';
import { projectRoot } from '../projectRoot.mjs';
import { steps } from './steps';

/** Goes the main road as a user would, and keeps a screenshot of each step and the pictures that were saved. */
export async function walk(serviceOptions: string[]): Promise<void> {
  const folder = join(projectRoot, 'walk', new Date().toISOString().replace(/\D/g, '').slice(0, 14));
  mkdirSync(folder, { recursive: true });
  const client = await launchClient({ serviceOptions });
  try {
    for (const [index, { name, run }] of steps.entries()) {
      console.log(`${index + 1}. ${name}`);
      const path = join(folder, `${String(index + 1).padStart(2, '0')} ${name}.png`);
      try {
        await run(client);
      } finally {
        // A step that fails shows best on its picture.
        await client.page.screenshot({ path });
      }
    }
  } finally {
    cpSync(join(client.home, 'Pictures'), join(folder, 'Pictures'), { recursive: true });
    await client.close();
    console.log(`Screenshots and saved pictures are in ${folder}`);
  }
}
