import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';

const MAX_ADDRESS_LENGTH = 8192;

/** A picture that can be shown and saved after a restart: a file or a web address, never inline data. */
export const isStoredImage = (image: unknown): image is string =>
  typeof image === 'string' &&
  image.length <= MAX_ADDRESS_LENGTH &&
  (isLocalPreviewAsset(image) || /^(?:https?|orvx-local):\/\//i.test(image));

export const isStoredImageList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length > 0 && value.every(isStoredImage);
