// The practice service alone. Usage: npm run service -- --help
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { installMissing } from './installMissing.mjs';
import { projectRoot } from './projectRoot.mjs';

await installMissing();
const { build } = await import('./build.mjs');
await build(['service']);
const program = join(projectRoot, 'dist/service/main.js');
const service = spawn(process.execPath, [program, ...process.argv.slice(2)], { stdio: 'inherit' });
// The service ends in its own time, and this script with it.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => service.kill());
service.on('exit', (code) => process.exit(code ?? 0));
