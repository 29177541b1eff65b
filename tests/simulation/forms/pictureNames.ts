import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';

/** What the simulated user calls each picture: the keys in the records are fingerprints. */
const names = new Map<string, string>();

/** Call at the start of a history: another one can have had the same request under another name. */
export const forgetPictureNames = (): void => names.clear();

/** Without a key, the form refuses its order. Some cards have none either, and are of other pictures. */
export function namePicture(key: string, name: string): void {
  if (key) names.set(key, name);
}

/** Includes the prompt and the photo that the request was made of. */
export const pictureName = ({ details }: GenerationTask): string =>
  names.get(details?.pictureKey ?? '') ?? details?.pictureKey ?? '';
