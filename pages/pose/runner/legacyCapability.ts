/*
 * Works out locally which resolutions and ratios a model offers and whether generating is possible
 * now. A model that isn't a legacy one is handled as `image_gpt`, and one availability check sets
 * the state and the message of the whole answer as well as of each resolution.
 */
import { imageModelRatioOptions, imageModelResolutionOptions } from '../../../contracts/values/imageModels';
import { imageSizeForRatio, type SizeTier } from '../../../contracts/values/pixelSizes';
import { currentAccountScope } from '../../base/accountScope';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { isLegacyRunnerModel } from '../../tasks/pose-receipts/canonicalLegacyRequest';

const PRICE_LABEL = '最终扣点以服务端为准';

/** What the legacy runner offers for a model. It needs no call to the service. */
export function legacyCapability(selectedModel: string): RunnerCapability {
  const model = isLegacyRunnerModel(selectedModel) ? selectedModel : 'image_gpt';
  // Needs both a signed-in account scope and the desktop bridge on `globalThis`. Without either,
  // the options are still listed, but disabled with a reason.
  const available = currentAccountScope().accountScope !== '' && Boolean(globalThis.orvanta);
  const disabledReason = available ? '' : '请登录桌面客户端后生成';
  const resolutionOptions = imageModelResolutionOptions(model).map(({ value, label }) => {
    const ratioOptions = imageModelRatioOptions(model, value);
    // The size comes from the 1K tier whichever resolution is being built, and `auto` maps to the
    // plain tier name.
    const sizes = ratioOptions.map(({ value: ratio }) => [
      ratio,
      ratio === 'auto' ? '1K' : imageSizeForRatio('1K', ratio),
    ]);
    // Other models get an empty object, so readers needn't check for a missing field.
    const aspectRatioSizes = Object.fromEntries(model === 'image_gpt' ? sizes : []);
    return {
      value: value as SizeTier,
      label,
      disabled: !available,
      disabledReason,
      ratioOptions,
      aspectRatioSizes,
    };
  });
  return {
    available,
    manualAvailable: false,
    message: disabledReason || PRICE_LABEL,
    priceLabel: PRICE_LABEL,
    resolutionOptions,
    countOptions: [1],
  };
}
