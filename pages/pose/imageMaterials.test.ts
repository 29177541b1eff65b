/*
 * Puts three ways of taking in a photo through the same two failures: importing a material,
 * scanning a folder and uploading a model photo. Each has to name the file, first when its bytes
 * can be read but are no image, then when reading them fails.
 */
import { expect, test, vi } from 'vitest';
import { poseAssetCalls } from '../api/calls/poseAssetCalls';
import type { ServiceConnection } from '../api/transport/ServiceConnection';
import { scanPoseFolder } from './change/submit/scanPoseFolder';
import { importImageFile } from './imageMaterials';

const isGone = () => Promise.reject(new DOMException('', 'NotReadableError'));

test.each([
  ['an outfit or pose material', (file: File) => importImageFile('garment', file, '', () => {})],
  ['a folder of model photos', (file: File) => scanPoseFolder([file])],
  [
    'a model photo',
    (file: File) =>
      poseAssetCalls({ accessToken: 'token' } as ServiceConnection).uploadPoseAsset('customer', file),
  ],
])('%s: a photo that was moved since it was chosen, or that is none, is named', async (_, use) => {
  vi.stubGlobal('orvanta', { poseUploadAsset: isGone });
  const file = new File(['x'], '红裙.png', { type: 'image/png' });
  // The path includes the folder, yet the expected messages hold the bare file name.
  Object.assign(file, { webkitRelativePath: '模特/红裙.png' });
  await expect(use(file)).rejects.toThrow('「红裙.png」无法识别为图片');
  // Both ways of reading the bytes fail, so the outcome doesn't depend on which one the code uses.
  const slice = () => ({ arrayBuffer: isGone });
  Object.assign(file, { arrayBuffer: isGone, slice });
  await expect(use(file)).rejects.toThrow('无法读取本地素材「红裙.png」');
});
