/** For file choosers that take pictures. */
export const IMAGE_FILE_TYPES = 'image/jpeg,image/png,image/webp';

/** The entries of a chooser or of a drop as a plain list. */
export function selectedFiles(files: FileList | readonly File[] | null | undefined): File[] {
  return Array.from(files ?? []);
}

/** Whether an `accept` list of types and endings lets a file through. */
export function isAccepted(file: Pick<File, 'name' | 'type'>, accept: string): boolean {
  const name = file.name.toLowerCase();
  const type = file.type.toLowerCase();
  return accept
    .toLowerCase()
    .split(',')
    .map((rule) => rule.trim())
    .filter(Boolean)
    .some((rule) => {
      if (rule.startsWith('.')) return name.endsWith(rule);
      return rule.endsWith('/*') ? type.startsWith(rule.slice(0, -1)) : type === rule;
    });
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
