/*
 * Checks how `readStartFlags` derives the edition label and `isDev` from packaging, platform,
 * application name and environment. The two don't always agree: the packaged V6 build on macOS
 * carries a development label while `isDev` is false.
 */
import { expect, it } from 'vitest';
import { readStartFlags } from './startFlags';

const profile = (ORVX_DEV_PROFILE: string) => ({ ORVX_DEV_PROFILE });
const pageServer = { ORVX_DEV_SERVER_URL: 'http://localhost:5173/' };

// Each row names only what differs from the unpackaged Linux start below.
it.each([
  ['a release', { packaged: true }, '正式版', false],
  ['a release, whatever profile is set', { packaged: true, environment: profile('v6') }, '正式版', false],
  [
    'a release, whatever preview is asked for',
    { packaged: true, environment: profile('canvas-20260926') },
    '正式版',
    false,
  ],
  ['a release with a page server', { packaged: true, environment: pageServer }, '开发版', true],
  ['development', {}, '开发版', true],
  ['the V6 profile', { environment: profile('v6') }, ' V6 开发版', true],
  ['the canvas preview', { environment: profile('canvas-20260926') }, '画布验收版', true],
  [
    'the V6 review build',
    { packaged: true, platform: 'darwin', applicationName: 'Orvanta V6 开发版' },
    ' V6 开发版',
    false,
  ],
  [
    'its name elsewhere',
    { packaged: true, platform: 'win32', applicationName: 'Orvanta V6 开发版' },
    '正式版',
    false,
  ],
])('%s', (_name, start, clientEditionLabel, isDev) => {
  // The row is spread last so that its values win; its `environment` replaces the empty one as a
  // whole.
  const flags = readStartFlags({
    packaged: false,
    platform: 'linux',
    applicationName: 'Orvanta',
    environment: {},
    ...start,
  });
  expect(flags).toMatchObject({ clientEditionLabel, isDev });
});
