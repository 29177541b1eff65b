/*
 * Builds operations that fetch a collage, have it cut into PNG tiles in the run's output folder,
 * and report the source and the tiles. The input rule admits 2 or 3 rows and columns, and each
 * caller narrows that to its own list of grids. The slicer gets the fetched source and a callback
 * for checking paths, and its counts are compared with the grid before any file is reported.
 */
import { sliceGeneratedImage } from '../../results/sliceGeneratedImage';
import { ExternalInputError } from '../ExternalLocalRun';
import { isInside } from '../grantedPath';
import { integer, object, text } from './inputRules';
import { operation, outputGrant } from './LocalOperation';

const gridInput = object(
  {
    ...outputGrant,
    source_url: text(4096, (url) => url.startsWith('https://')),
    rows: integer(2, 3),
    cols: integer(2, 3),
    tile_ratio: text(10, (ratio) => /^[1-9]\d{0,2}:[1-9]\d{0,2}$/.test(ratio)),
  },
  {},
);

/** Cuts a collage into tiles. `grids` lists the accepted sizes as rows by columns. */
export const gridSlice = (grids: string[], fixedName?: string) =>
  operation(gridInput, async ({ directory_id, source_url: url, rows, cols, tile_ratio: tileRatio }, run) => {
    // Rows come first: "2x3" admits two rows of three columns, but not three rows of two.
    if (!grids.includes(`${rows}x${cols}`)) throw new ExternalInputError();
    const directory = await run.outputFolder(directory_id);
    const source = await run.guarded(() =>
      run.host.cloud.fetchPublicHttpAsset(url, {
        httpsOnly: true,
        maxBytes: 75 * 1024 ** 2,
        timeoutMs: 90_000,
      }),
    );
    async function authorizeWrite(path: string): Promise<void> {
      // isInside accepts the folder itself, so that case is refused apart. This limit is narrower
      // than the grant, which may hold other folders as well.
      if (path === directory || !isInside(directory, path)) throw new ExternalInputError();
      await run.authorize(path);
    }
    // Without a fixed name the columns decide: 2x3 and 3x3 become "detail_source", 2x2 becomes
    // "product_main_source".
    const baseName = fixedName ?? (cols === 3 ? 'detail_source' : 'product_main_source');
    const count = rows * cols;
    const { paths, sliceSizes, sourcePath, sourceSize, grid } = await sliceGeneratedImage(
      run.host,
      {
        url,
        rows,
        cols,
        displayOutputCount: count,
        tileRatio,
        baseName,
        outputFormat: 'png',
        cacheSource: true,
      },
      { directory, source, authorizeWrite },
    );
    // The set uncovers repeated paths: if a 2x2 grid returns four paths and two are equal, three
    // remain and the result is refused.
    if (new Set(paths).size !== count || sliceSizes.length !== count)
      throw new Error('INCOMPLETE_GRID_RESULT');
    return {
      complete: true,
      source: { ...(await run.fileResult(sourcePath)), ...sourceSize },
      files: await Promise.all(
        paths.map(async (path, index) => ({
          ...(await run.fileResult(path)),
          ...sliceSizes[index],
          index: index + 1,
        })),
      ),
      slice_rows: grid.rows,
      slice_cols: grid.cols,
    };
  });
