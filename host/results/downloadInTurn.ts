import { setTimeout as wait } from 'node:timers/promises';
import { createLimiter } from '../../contracts/values/createLimiter';
import type { HostContext } from '../bridge/HostContext';
import { MAX_RESULT_BYTES, type PublicAssetOptions } from '../cloud/publicHttpAsset';

type Downloader = Pick<HostContext, 'cloud'>;

const limiters = new WeakMap<Downloader, ReturnType<typeof createLimiter>>();

/** A download that brings nothing for this long gives up its turn, and goes on beside the others. */
const STANDSTILL_MS = 15_000;
/** So does one that takes longer than three minutes: four that trickle would hold back all others for hours. */
const LONGEST_TURN = 12;
/** After this time it has failed. One that goes on may take as long as it needs, or it would never arrive. */
const LOST_MS = 180_000;

/** For all results of a host together. More would share a slow line, and the first would come as late as the last. */
export async function downloadInTurn<Result>(
  host: Downloader,
  download: (options: PublicAssetOptions) => Promise<Result>,
): Promise<Result> {
  const inTurn = limiters.get(host) ?? createLimiter(4);
  limiters.set(host, inTurn);
  const { result } = await inTurn(async () => {
    let isMoving = true;
    const result = download({
      maxBytes: MAX_RESULT_BYTES,
      timeoutMs: LOST_MS,
      isIdleTimeout: true,
      expected: 'result',
      onProgress() {
        isMoving = true;
      },
    });
    const endOfTurn = async () => {
      for (let part = 0; isMoving && part < LONGEST_TURN; part++) {
        isMoving = false;
        await wait(STANDSTILL_MS, undefined, { ref: false });
      }
    };
    await Promise.race([result, endOfTurn()]);
    return { result };
  });
  return result;
}
