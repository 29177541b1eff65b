/*
 * Serves a temporary landmark folder through the registered scheme and compares the answer to each
 * address with the expected file, or with null for a refusal.
 */
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { POSE_RESOURCE_FILES } from '../../contracts/pose/poseResources';
import { testHost } from '../bridge/testing/testHost';
import { registerPoseResourceProtocol } from './poseResources';

const { model, loader, wasm } = POSE_RESOURCE_FILES;
const host = testHost();
/**
 * The handler answers with real paths, so the expected ones must be resolved too in case the user
 * folder lies behind a link.
 */
const folder = join(realpathSync(host.userData), 'landmarks');
mkdirSync(folder);
// `../secret` lands beside the folder and gives the link below an existing target outside it. The
// wasm file is not written, so its case meets a missing file.
for (const name of [model, 'other.js', '../secret']) writeFileSync(join(folder, name), '');
symlinkSync(join(folder, '../secret'), join(folder, loader));
registerPoseResourceProtocol(host, host.userData);

test.each([
  ['GET', `runtime/${model}`, join(folder, model)],
  ['POST', `runtime/${model}`, null],
  ['GET', `runtime/${model}?v=1`, null],
  ['GET', `runtime/sub/../${model}`, null],
  ['GET', `elsewhere/${model}`, null],
  ['GET', 'runtime/other.js', null],
  ['GET', `runtime/${loader}`, null],
  ['GET', `runtime/${wasm}`, null],
])('%s %s', async (method, address, file) => {
  expect(await host.desktop.schemes.get('orvx-pose')?.(`orvx-pose://${address}`, method)).toBe(file);
});
