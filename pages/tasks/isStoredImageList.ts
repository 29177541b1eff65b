import { isLocalPreviewAsset } from '../../contracts/values/localReferences';

const MAX_ADDRESS_LENGTH = 8192;

/** Pictures that can be shown and saved after a restart: files and web addresses, never inline data. */
export const isStoredImageList = (value: unknown): value is string[] =>
  Array.isArray(value) &&
  value.length > 0 &&
  value.every(
    (image) =>
      typeof image === 'string' &&
      image.length <= MAX_ADDRESS_LENGTH &&
      (isLocalPreviewAsset(image) || /^(?:https?|orvx-local):\/\//i.test(image)),
  );
