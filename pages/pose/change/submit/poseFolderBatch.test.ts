/*
 * Checks that haveSameSettings, given what settingsOfRequest leaves of an order, ignores a setting
 * that the compared request lacks.
 */
import { expect, test } from 'vitest';
import type { PoseChangeDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import { haveSameSettings, settingsOfRequest } from './poseFolderBatch';

test('a new setting tells requests apart by itself, but for those from before it', () => {
  const earlier: PoseChangeDraft = {
    ...{ mode: 'image', modelId: 'image_gpt', customerAssetId: 'photo', count: 1 },
    ...{ sizeTier: '1K', generationMode: 'standard', aspectRatio: '3:4' },
  };
  // The count is dropped here, so 3 against 1 doesn't matter; `added: 1` stays and differs only
  // from the request with 2.
  const order = settingsOfRequest({ ...earlier, count: 3, added: 1 });
  const requests = [earlier, { ...earlier, added: 1 }, { ...earlier, added: 2 }];
  expect(requests.map((request) => haveSameSettings(order, request))).toEqual([true, true, false]);
});
