import type { SliceGeneratedImageRequest } from '../../../contracts/bridge/resultChannels';
import { readSliceRequest } from '../../../host/results/readSliceRequest';
import { pictureBytes, pictureName } from './pictureBytes';

/** Imitates the host's cutting, which needs real pixels and real threads. None when the collage can't be read. */
export function sliceTiles(collage: Uint8Array, request: SliceGeneratedImageRequest): Buffer[] {
  const name = pictureName(collage);
  const length = name ? readSliceRequest(request).displayOutputCount : 0;
  return Array.from({ length }, (_, index) => pictureBytes(`${name}#${index + 1}`));
}
