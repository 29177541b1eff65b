/*
 * Checks drawn pictures by reading their pixels and metadata back, and checks that reference
 * pictures are recognized after re-encoding. The drawing tests go through `draw`, which fills in a
 * default plan; the recognition tests make altered copies of the sample pictures. All of them
 * write into one temporary folder, removed at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import { projectRoot } from '../projectRoot';
import { drawPicture } from './drawPicture';
import type { PicturePlan } from './PicturePlan';
import { plainColours } from './plainColours';
import { recognizeReferences } from './recognizeReferences';

const folder = mkdtempSync(join(tmpdir(), 'orvanta-drawing-'));
afterAll(() => rmSync(folder, { recursive: true }));

async function draw(changes: Partial<PicturePlan>, plain: boolean) {
  // Each call overwrites this file, so a test must finish reading one picture before it draws the
  // next. The name has no ending, so the format can come only from the plan.
  const path = join(folder, 'picture');
  const plan: PicturePlan = {
    width: 1000,
    height: 700,
    format: 'png',
    prompt: '杯子',
    number: 1,
    workflow: 'poster',
    grid: null,
    ...changes,
  };
  await drawPicture(plan, path, plain);
  return sharp(path);
}

test('a plain collage changes colour exactly on the grid', async () => {
  const picture = await draw({ grid: { rows: 2, columns: 3 } }, true);
  const { data, info } = await picture.raw().toBuffer({ resolveWithObject: true });
  // Pixels lie row by row, so the offset is y times the width plus x, times the channels; the
  // first three bytes make the hex colour.
  const colour = (x: number, y: number) =>
    `#${data.subarray((y * info.width + x) * info.channels).toString('hex', 0, 3)}`;
  // Thirds of 1000 meet at 333 and 667.
  const seen = [
    colour(332, 349),
    colour(333, 349),
    colour(667, 349),
    colour(0, 350),
    colour(333, 350),
    colour(999, 699),
  ];
  // The points lie in tiles 1 to 6 in order, several right beside an edge, so an edge moved by one
  // pixel would show the wrong colour.
  expect(seen).toEqual(plainColours.slice(0, 6));
});

test.each([
  ['jpeg', 1456, 624, null],
  ['png', 688, 2048, null],
  ['jpeg', 1000, 1001, { rows: 3, columns: 3 }],
] as const)('%s of exactly %i × %i', async (format, width, height, grid) => {
  // Signs that mean something in markup are only text.
  const picture = await draw({ format, width, height, grid, prompt: '<b>&"杯' }, false);
  expect(await picture.metadata()).toMatchObject({ format, width, height });
  // A flat colour has no deviation, so this proves that a scene was really drawn.
  const { channels } = await picture.stats();
  expect(Math.max(...channels.map(({ stdev }) => stdev))).toBeGreaterThan(5);
});

test('a re-encoded sample is recognized as its product, and another picture or file is not', async () => {
  const [lamp, other] = [join(folder, 'lamp.jpg'), join(folder, 'other.png')];
  await sharp(join(projectRoot(), 'service/pictures/lamp.webp')).resize(300).toFile(lamp);
  await sharp({ create: { width: 8, height: 8, channels: 4, background: '#0f0' } }).toFile(other);
  // The unknown picture and the missing file come first, to show that neither stops the search
  // before the lamp.
  expect(await recognizeReferences([other, join(folder, 'missing'), lamp])).toMatchObject({
    product: { cutouts: ['w-lamp'] },
  });
  expect(await recognizeReferences([other])).toEqual({});
});

// A pose and a garment join into one scene name. With two poses, the model wears the garment in
// the mannequin's pose; in the last case the dress leads to the pose's name without a garment.
test.each([
  [['poses/model-stand', 'garment-knit'], 'poses/model-stand-knit'],
  [
    ['poses/model-stand', 'garment-blazer', 'poses/mannequin-hand-to-hair'],
    'poses/model-hand-to-hair-blazer',
  ],
  [['poses/model-lean-knit', 'garment-dress'], 'poses/model-lean'],
])('%j show %s', async (names, scene) => {
  // The slash is replaced because the temporary folder has no `poses` folder inside.
  const paths = names.map((name) => join(folder, `${name.replace('/', '-')}.jpg`));
  for (const [index, name] of names.entries())
    await sharp(join(projectRoot(), `service/pictures/${name}.webp`))
      .jpeg({ quality: 70 })
      .toFile(paths[index] ?? '');
  expect(await recognizeReferences(paths)).toMatchObject({ scene });
});
