import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';

/** What the simulated user calls each picture: the keys in the records are fingerprints. */
const names = new Map<string, string>();

export const namePicture = (key: string, name: string): void => void names.set(key, name);

/** Includes the prompt and the photo that the request was made of. */
export const pictureName = ({ details }: GenerationTask): string =>
  names.get(details?.pictureKey ?? '') ?? details?.pictureKey ?? '';
