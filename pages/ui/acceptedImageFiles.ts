import { isAccepted } from '../../contracts/values/isAccepted';

/** For file choosers that take pictures. */
export const IMAGE_FILE_TYPES = 'image/jpeg,image/png,image/webp';

/** The entries of a chooser or of a drop as a plain list. */
export function selectedFiles(files: FileList | readonly File[] | null | undefined): File[] {
  return Array.from(files ?? []);
}

/** A chooser can be talked round, and a drop never asks it. */
export const filesAccepted = (files: FileList | readonly File[] | null | undefined, accept: string): File[] =>
  selectedFiles(files).filter((file) => isAccepted(file, accept));

/** The pictures among the files, by their type or by the ending of their name. */
export function acceptedImageFiles(files: FileList | readonly File[] | null | undefined): File[] {
  return filesAccepted(files, `${IMAGE_FILE_TYPES},.jpg,.jpeg,.png,.webp`);
}

/** The text of one field; empty for a missing form or a field that holds no text. */
export function readFormValue(form: HTMLFormElement | null | undefined, name: string): string {
  const value = form ? new FormData(form).get(name) : null;
  return typeof value === 'string' ? value : '';
}
