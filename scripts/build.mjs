// Builds the pages and the Node.js programs into `dist`. Usage: node scripts/build.mjs [pages|host|service …]
import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Node.js programs by their entry; packages stay outside the bundle. */
const programs = { host: 'host/main.ts', service: 'service/main.ts' };

export async function build(parts = ['pages', 'host', 'service']) {
  const vite = await import('vite');
  for (const part of parts) {
    if (part === 'pages') {
      await vite.build({ root: `${root}pages`, configFile: `${root}vite.config.ts`, logLevel: 'warn' });
    } else if (existsSync(root + programs[part])) {
      await vite.build({
        root,
        configFile: false,
        logLevel: 'warn',
        build: {
          ssr: programs[part],
          outDir: `dist/${part}`,
          target: 'node20',
          sourcemap: true,
          rollupOptions: { output: { entryFileNames: 'main.js' } },
        },
      });
    }
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await build(process.argv.length > 2 ? process.argv.slice(2) : undefined);
}
