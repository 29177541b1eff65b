import { access } from 'node:fs/promises';

/** Unlike `existsSync`, it doesn't stop the host while a network drive takes its time to answer. */
export const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
