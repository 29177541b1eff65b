/*
 * Finds the root from this module's own location, whatever the working directory.
 */
import { fileURLToPath } from 'node:url';

export const projectRoot = fileURLToPath(new URL('..', import.meta.url));
