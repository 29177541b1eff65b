import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';

/** The folder itself, or the nearest one above it when it doesn't exist yet. */
export async function existingFolder(path: string): Promise<string> {
  const above = dirname(path);
  const exists = await stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
  return exists || above === path ? path : existingFolder(above);
}
