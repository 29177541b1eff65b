/*
 * Runs the real depth service and its worker on a tiny model built by hand. The same service first
 * meets a missing model and then a present one, which shows that a failure is neither remembered
 * nor blocks the queue.
 */
import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { testHost } from '../bridge/testing/testHost';
import { createPoseDepthBridge } from './createPoseDepthBridge';
import { createPoseDepthService } from './createPoseDepthService';

/** Protocol-buffer fields, for values and lengths below 128. */
const integer = (field: number, value: number) => Buffer.from([field << 3, value]);
/**
 * Wire type 2 marks a field that has its length in front: `message(4, 'ab')` gives the bytes 34,
 * 2, 97, 98.
 */
function message(field: number, ...parts: (Buffer | string)[]) {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part)));
  return Buffer.concat([Buffer.from([(field << 3) | 2, content.length]), content]);
}

/** An ONNX model whose depth is the mean of the colour channels. */
function brightnessModel(): Buffer {
  const floatTensor = (field: number, name: string) =>
    message(field, message(1, name), message(2, message(1, integer(1, 1))));
  // Field 20 has the tag 160, which takes two bytes as a varint, so `integer` can't write it.
  const listType = Buffer.from([0xa0, 0x01, 7]);
  // Averaging over axis 1 turns [1, 3, side, side] into [1, 1, side, side], whose last two sizes
  // are those of the plane.
  const axes = message(5, message(1, 'axes'), integer(8, 1), listType);
  const node = message(1, message(1, 'x'), message(2, 'y'), message(4, 'ReduceMean'), axes);
  const graph = message(7, node, message(2, 'depth'), floatTensor(11, 'x'), floatTensor(12, 'y'));
  return Buffer.concat([integer(1, 7), graph, message(8, integer(2, 13))]);
}

const photo = async (width: number, white: number) => ({
  bytes: await sharp({ create: { width, height: 300, channels: 3, background: '#000' } })
    .extend({ right: white, background: '#fff' })
    .png()
    .toBuffer(),
});

test('the depth model is reported missing, and runs once it is there', { timeout: 120_000 }, async () => {
  const path = join(testHost().userData, 'depth.onnx');
  const service = createPoseDepthService(path);
  onTestFinished(service.close);
  const depth = createPoseDepthBridge(service);
  // Black on the left and white on the right, 200 pixels each, so the depth has two distinct
  // levels.
  const halves = await photo(200, 200);
  expect(await depth.inspect(halves)).toEqual({ width: 400, height: 300, format: 'png' });
  await expect(depth.inspect({ bytes: new Uint8Array(9) })).rejects.toThrow('POSE_DEPTH_IMAGE_INVALID');
  await expect(depth.prepareDepth(halves)).rejects.toThrow('本机未安装深度模型');

  writeFileSync(path, brightnessModel());
  // Both start together, so their requests share the one thread through the queue. The second
  // photo is black throughout and yields a range of 0.
  const [map, flat] = await Promise.all([depth.prepareDepth(halves), depth.assess(await photo(400, 0))]);
  const modelSha256 = createHash('sha256').update(brightnessModel()).digest('hex');
  expect(map).toMatchObject({ width: 400, height: 300, modelSha256 });
  const grey = await sharp(map.bytes).extractChannel(0).raw().toBuffer();
  // Both samples lie in the top row, well away from the edge at 200 where resizing blends the
  // halves.
  expect([grey[10], grey[390]]).toEqual([0, 255]);
  expect(flat).toEqual({ usable: false, reason: 'no_depth_contrast' });
});
