/*
 * Turns a claim into a call of one operation. The feature key and the operation name select a
 * function from a table of two levels, and the function gets the raw input with a scope made for
 * this claim. Only the input's size is checked here; its shape is left to the rule inside each
 * operation.
 */
import { ExternalInputError, type ExternalLocalRunClaim } from '../ExternalLocalRun';
import { assetOperations } from './assetOperations';
import { collectorOperations } from './collectorOperations';
import { exportCanvas, exportPackage } from './exportOperations';
import { gridSlice } from './gridSlice';
import type { LocalOperation } from './LocalOperation';
import { directorOperations, removeWatermark, uploadPose } from './mediaOperations';
import { createRunScope, type ExternalExecutorDeps } from './RunScope';

const MAX_INPUT_LENGTH = 3_000_000;

/** Everything that an outside agent may do on this computer, by feature and operation. */
const externalLocalOperations: Record<string, Record<string, LocalOperation>> = {
  ai_director: directorOperations,
  asset_library: assetOperations,
  batch: { grid_slice: gridSlice(['2x3', '3x3']) },
  buyer_show: { grid_slice: gridSlice(['2x2'], 'buyer_show_source') },
  buyer_show_batch: { grid_slice: gridSlice(['2x2'], 'buyer_show_source') },
  canvas: { export: exportCanvas },
  dou_shop_collector: collectorOperations,
  pose_studio: { 'library.upload': uploadPose },
  product_package: { export: exportPackage, grid_slice: gridSlice(['2x2', '2x3', '3x3']) },
  watermark_remove: { remove: removeWatermark },
};

/**
 * Looks at the table's own keys only, so a name such as "constructor" finds nothing instead of
 * something inherited from Object.prototype.
 */
const own = <Value>(table: Record<string, Value>, key: string) =>
  Object.hasOwn(table, key) ? table[key] : undefined;

export const createExternalLocalExecutor =
  (deps: ExternalExecutorDeps) =>
  async (claim: ExternalLocalRunClaim): Promise<object> => {
    // An unknown feature falls back to an empty table, so it ends in the same error as an unknown
    // operation.
    const perform = own(own(externalLocalOperations, claim.feature_key) ?? {}, claim.operation);
    // A missing input is measured as null, since JSON.stringify gives no string for undefined.
    if (!perform || JSON.stringify(claim.input ?? null).length > MAX_INPUT_LENGTH)
      throw new ExternalInputError();
    deps.login.assertCurrent();
    return perform(claim.input, createRunScope(deps, claim));
  };
