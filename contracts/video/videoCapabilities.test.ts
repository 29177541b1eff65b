/*
 * Checks how capability fields of varying spelling and type are read, and which tiers, labels and
 * estimates follow from them. The rows mostly pair a fragment of a service reply with the expected
 * reading, and favour the odd cases over the ordinary ones. The last two tests need no capability,
 * as they cover the forms' own tables.
 */
import { expect, test } from 'vitest';
import {
  availableGoogleOmniModelIds,
  capabilityPointsPerSecond,
  isCapabilityAvailable,
  isRetiredVideoModel,
  readSupportsVideoInput,
  withCapabilityModelKey,
} from './videoCapabilities';
import { estimatedVideoPoints, videoDurationOptionsForModel, videoModelOptions } from './videoFormOptions';
import { listVideoTierEntries, videoModelLabel, videoTierEntry } from './videoTiers';

// Only the boolean false switches a model off, so the text 'false' doesn't. A good value in one
// status field doesn't outweigh a bad one in another.
test.each([
  [{}, true],
  [{ available: 'false' }, true],
  [{ enabled: false }, false],
  [{ status: 'Not-Configured' }, false],
  [{ availabilityStatus: 'ready', status: 'service_offline' }, false],
  [null, false],
])('%j is available: %s', (capability, expected) => {
  expect(isCapabilityAvailable(capability)).toBe(expected);
});

test.each([
  [{ points_per_second: '0.5' }, 0.5],
  [{ points_per_second: '' }, 0],
  [{ points_per_second: null, limits: { pointsPerSecond: 2 } }, 2],
  [{ points_per_second: 'abc', limits: { pointsPerSecond: 2 } }, null],
  [{ points_per_second: -1 }, null],
])('the price of %j is %s', (capability, expected) => {
  expect(capabilityPointsPerSecond(capability)).toBe(expected);
});

// The number 0 is read as a word and means no, whereas an unknown word leaves the question open.
test.each([
  [{ supports_video_input: 'Supported' }, true],
  [{ supportsVideoInput: 0 }, false],
  [{ supports_video_input: 'n/a' }, null],
  [{ limits: { supportsVideoInput: false } }, false],
])('%j takes a video: %s', (capability, expected) => {
  expect(readSupportsVideoInput(capability)).toBe(expected);
});

test('model ids are read from the first set field, and retired ones in any spelling', () => {
  // The empty `model_id` is passed over in favour of `id`. A single space counts as set, so it is
  // chosen, trimmed to nothing and gives no model.
  expect(withCapabilityModelKey({ model_id: '', id: ' a ' })?.model).toBe('a');
  expect(withCapabilityModelKey({ model_id: ' ', id: 'a' })).toBeNull();
  expect(['VEO3.1', ' jimeng_2 ', 'video_omni', undefined].map(isRetiredVideoModel)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

const omni = { model_id: 'video_google_omni', available: true };
// A repeated model gives one id. An empty `models` list still counts as the list, so the one under
// `data` isn't consulted. In the last row neither entry qualifies by itself: the first lacks
// `available: true`, and the second has a disabling status.
test.each([
  [{ capabilities: [omni, omni] }, ['video_google_omni']],
  [{ data: { models: [omni] } }, ['video_google_omni']],
  [{ models: [], data: { models: [omni] } }, []],
  [{ models: [{ model_id: 'video_google_omni' }, { ...omni, status: '未开放' }] }, []],
])('batches get from %j the models %j', (reply, expected) => {
  expect(availableGoogleOmniModelIds(reply)).toEqual(expected);
});

// 'gemini' must not be taken for 'mini', nor 1480 for 480. The last row has the same name as the
// first, yet its retired id keeps it out of the tiers and decides its label.
test.each([
  [{ name: '720P Fast' }, '720-fast', '720P Fast'],
  [{ name: '满血版 480P' }, '480-full', '满血版 480P'],
  [{ tier: 'pro', resolution: '480p' }, '480-full', '视频模型'],
  [{ name: 'Seedance 2.0 正式版 720P', limits: { edition: 'full-power' } }, '720-full', '满血版 720P'],
  [{ name: 'Seedance 2.0 Fast 720P' }, undefined, 'Fast 720P'],
  [{ tier: 'gemini', enumOptions: { resolution: [720] } }, undefined, '视频模型'],
  [{ tier: 'mini', resolution: 1480 }, undefined, '视频模型'],
  [{ id: 'veo3.1-fast', name: '720P Fast' }, undefined, 'VEO3.1 Fast'],
])('%j fills the tier %s and is called %s', (capability, key, label) => {
  expect([videoTierEntry(capability)?.key, videoModelLabel(capability)]).toEqual([key, label]);
});

test('a tier goes to its first available model, and tiers keep their order', () => {
  const entries = listVideoTierEntries([
    { id: 'off', name: '720P Fast', enabled: false },
    { id: 'first', name: '720P Fast' },
    { id: 'second', name: '720P Fast' },
    { id: 'alone', name: '480P Mini', enabled: false },
  ]);
  // 'off' gives way to 'first' in their shared tier. 'alone' stays although it is disabled,
  // because its tier has no other model, and it leads although it was listed last.
  expect(entries.map(({ capability }) => capability.id)).toEqual(['alone', 'first']);
});

// Five seconds at 0.5 make 2.5, and 'abc' counts as no seconds. Eleven seconds begin a third block
// of five, hence 3. A model outside the catalogue gets the flat 0.8.
test.each([
  ['video_omni', '10', '0'],
  ['video_google_omni', '5', '2.5'],
  ['video_google_omni', 'abc', '0'],
  ['video_grok_imagine', '6', '1'],
  ['video_grok_imagine', '11', '3'],
  ['veo3.1-fast', '6', '5'],
  ['another', '6', '0.8'],
])('%s for %s seconds is estimated at %s', (model, seconds, points) => {
  expect(estimatedVideoPoints(model, seconds)).toBe(points);
});

test('forms offer OMNI alone, with four durations', () => {
  expect(videoModelOptions.map(({ value }) => value)).toEqual(['video_google_omni']);
  expect(videoDurationOptionsForModel('video_google_omni').map(({ label }) => label)).toEqual([
    '4秒',
    '6秒',
    '8秒',
    '10秒',
  ]);
});
