// Compares the two versions in `package.json`. Usage: node scripts/checkVersion.mjs
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { projectRoot } from './projectRoot.mjs';

const { version, releaseVersion } = JSON.parse(readFileSync(join(projectRoot, 'package.json'), 'utf8'));

// Npm refuses leading zeros, which users see.
if (releaseVersion.replace(/\b0+(?=\d)/g, '') !== version) {
  console.error(
    `package.json: releaseVersion is ${releaseVersion}, version ${version}. Raise both: users are offered updates by releaseVersion.`,
  );
  process.exitCode = 1;
}
