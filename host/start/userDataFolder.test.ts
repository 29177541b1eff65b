/*
 * Runs the whole choice of a user-data folder against real directories. One environment goes
 * through the start flags and the evaluation of an isolated start, and both results go to
 * prepareUserDataFolder, whose returned path and effect on the disk are compared. Every test works
 * below a temporary application-data folder of its own.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { evaluateIsolatedQaStartup } from './isolatedQaStartup';
import { readStartFlags } from './startFlags';
import { prepareUserDataFolder } from './userDataFolder';

let applicationData: string;
beforeEach(() => {
  applicationData = mkdtempSync(join(tmpdir(), 'orvanta-start-'));
});
afterEach(() => rmSync(applicationData, { recursive: true, force: true }));

/**
 * Defaults describe an unpackaged development start. The platform is fixed to darwin because the
 * review build is recognised only there, and review takes effect only together with packaged.
 */
const prepare = (
  environment: Record<string, string>,
  start: { packaged?: boolean; review?: boolean; commandLine?: string[] } = {},
) => {
  const { packaged = false, review = false, commandLine = [] } = start;
  const flags = readStartFlags({
    packaged,
    environment,
    platform: 'darwin',
    applicationName: review ? 'Orvanta V6 开发版' : 'Orvanta',
  });
  const isolated = evaluateIsolatedQaStartup({ packaged, environment, commandLine, applicationData });
  return prepareUserDataFolder({ flags, isolated, environment, applicationData });
};

// A packaged start ignores both variables. In development a profile must be 1 to 48 lower-case
// letters, digits or hyphens; anything else falls back to the plain development name, as the pair
// of 48 and 49 letters shows.
it.each([
  [{}, true, 'Orvanta'],
  [{ ORVX_DEV_PROFILE: 'v6' }, true, 'Orvanta'],
  [{ ORVX_QA_ISOLATED: '1' }, true, 'Orvanta'],
  [{}, false, 'Orvanta-dev'],
  [{ ORVX_DEV_PROFILE: 'v6' }, false, 'Orvanta-dev-v6'],
  [{ ORVX_DEV_PROFILE: 'V6' }, false, 'Orvanta-dev'],
  [{ ORVX_DEV_PROFILE: 'a_b' }, false, 'Orvanta-dev'],
  [{ ORVX_DEV_PROFILE: '../other' }, false, 'Orvanta-dev'],
  [{ ORVX_DEV_PROFILE: 'a'.repeat(48) }, false, `Orvanta-dev-${'a'.repeat(48)}`],
  [{ ORVX_DEV_PROFILE: 'a'.repeat(49) }, false, 'Orvanta-dev'],
  [{ ORVX_QA_ISOLATED: '1' }, false, 'Orvanta-qa'],
])('%o, packaged %s: %s', (environment: Record<string, string>, packaged, name) => {
  const folder = prepare(environment, { packaged });
  expect(folder).toBe(join(applicationData, name));
  expect(existsSync(folder)).toBe(true);
});

it('goes on with the standard folder when the one for development cannot be made', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // A file at the folder's path makes mkdirSync throw even with the recursive option, which leads
  // into the fallback.
  writeFileSync(join(applicationData, 'Orvanta-dev'), 'a file in the way');
  expect(prepare({})).toBe(join(applicationData, 'Orvanta'));
  expect(warn).toHaveBeenCalledWith('[orvx-dev] failed to configure isolated userData', expect.any(Error));
  warn.mockRestore();
});

it('starts the review build only with the folder of its setting, which is never made', () => {
  const away = join(applicationData, 'unplugged');
  // An unset variable fails the check for an absolute path; the next case is absolute but absent,
  // and its message must name the folder.
  expect(() => prepare({}, { packaged: true, review: true })).toThrow('请连接');
  expect(() => prepare({ ORVX_V6_USER_DATA: away }, { packaged: true, review: true })).toThrow(away);
  expect(existsSync(away)).toBe(false);
  expect(prepare({ ORVX_V6_USER_DATA: applicationData }, { packaged: true, review: true })).toBe(
    applicationData,
  );
});

// The named folder need not exist beforehand. A relative path is refused before any folder is
// chosen.
it('gives an isolated start the folder that its command line names', () => {
  const own = join(applicationData, 'own');
  const environment = { ORVX_QA_ISOLATED: '1' };
  expect(prepare(environment, { commandLine: [`--user-data-dir=${own}`] })).toBe(own);
  expect(() => prepare(environment, { commandLine: ['--user-data-dir=own'] })).toThrow('whole path');
});
