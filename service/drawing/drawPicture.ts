/*
 * Turns a plan into an image file, either one picture or a grid of tiles. Both take scenes from
 * `chooseScene` and `drawScene` and lay labels over them. In plain mode flat colours replace the
 * scenes and labels are left out, so each tile is a single colour.
 */
import sharp, { type OverlayOptions, type Sharp } from 'sharp';
import { chooseScene } from './chooseScene';
import { drawScene } from './drawScene';
import { cornerLabel, tileLabel } from './labels';
import type { PicturePlan } from './PicturePlan';
import { plainColours } from './plainColours';

/** Draws what was planned, of exactly its size, into a file. */
export async function drawPicture(plan: PicturePlan, path: string, plain: boolean): Promise<void> {
  const picture = plan.grid ? await collage(plan, plain) : await single(plan, plain);
  await (plan.format === 'png' ? picture.png({ compressionLevel: 3 }) : picture.jpeg({ quality: 90 })).toFile(
    path,
  );
}

async function single(plan: PicturePlan, plain: boolean): Promise<Sharp> {
  if (plain) return blank(plan, plan.number - 1);
  return (await drawScene(chooseScene(plan, plan), plan)).composite([corner(plan)]);
}

/** Numbered tiles that meet exactly on the grid. */
async function collage(plan: PicturePlan, plain: boolean): Promise<Sharp> {
  const { rows, columns } = plan.grid ?? { rows: 1, columns: 1 };
  // Rounds the edges, not the tile sizes, so neighbours share an edge and no gap or overlap
  // appears. A width of 1000 in three parts has edges 0, 333, 667 and 1000, so the tiles are 333,
  // 334 and 333 wide.
  const edge = (length: number, parts: number, part: number) => Math.round((length * part) / parts);
  const tiles = Array.from({ length: rows * columns }, async (_, index): Promise<OverlayOptions[]> => {
    const [row, column] = [Math.floor(index / columns), index % columns];
    const left = edge(plan.width, columns, column);
    const top = edge(plan.height, rows, row);
    const size = {
      width: edge(plan.width, columns, column + 1) - left,
      height: edge(plan.height, rows, row + 1) - top,
    };
    // The index moves each tile on to the next scene or colour.
    const tile = plain ? blank(size, index) : await drawScene(chooseScene(plan, size, index), size);
    // `composite` takes image data, not another sharp pipeline, so each tile is rendered to raw
    // pixels first.
    const { data, info } = await tile.raw().toBuffer({ resolveWithObject: true });
    const label = { input: tileLabel(index + 1, size), left, top };
    return [{ input: data, raw: info, left, top }, ...(plain ? [] : [label])];
  });
  // Later layers cover earlier ones, so each label follows its tile and the corner label comes
  // last.
  return blank(plan, 0).composite([...(await Promise.all(tiles)).flat(), ...(plain ? [] : [corner(plan)])]);
}

const corner = (plan: PicturePlan): OverlayOptions => ({ input: cornerLabel(plan), gravity: 'southeast' });

const blank = ({ width, height }: { width: number; height: number }, colour: number) =>
  sharp({
    create: { width, height, channels: 3, background: plainColours[colour % plainColours.length] ?? '#888' },
  });
