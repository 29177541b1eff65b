import { isAccepted } from '../../contracts/values/isAccepted';

/** The `accept` attribute of image inputs. */
export const IMAGE_FILE_TYPES = 'image/jpeg,image/png,image/webp';

/** The files of an input or a drop as an array. */
export function selectedFiles(files: FileList | readonly File[] | null | undefined): File[] {
  return Array.from(files ?? []);
}

const JUST_MADE_MS = 1000;

/**
 * The files of a paste or a drop. For a copied picture, the browser makes a file at that moment: it gets a fixed date,
 * so that it is the same file when it is pasted again.
 */
export const droppedFiles = (files: FileList | readonly File[] | undefined): File[] =>
  selectedFiles(files).map((file) =>
    Math.abs(Date.now() - file.lastModified) < JUST_MADE_MS
      ? new File([file], file.name, { type: file.type, lastModified: 0 })
      : file,
  );

/** Applies `accept` again: the system's dialog can override it, and a drop ignores it. */
export const filesAccepted = (files: FileList | readonly File[] | null | undefined, accept: string): File[] =>
  selectedFiles(files).filter((file) => isAccepted(file, accept));

/** The image files, recognised by type or extension. */
export function acceptedImageFiles(files: FileList | readonly File[] | null | undefined): File[] {
  return filesAccepted(files, `${IMAGE_FILE_TYPES},.jpg,.jpeg,.png,.webp`);
}

/** The text of one field; empty for a missing form or a field that holds no text. */
export function readFormValue(form: HTMLFormElement | null | undefined, name: string): string {
  const value = form ? new FormData(form).get(name) : null;
  return typeof value === 'string' ? value : '';
}
