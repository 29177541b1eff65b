/*
 * Renames through `retryWhileHeld`, which gets a function so that each attempt starts a new
 * rename.
 */
import { rename } from 'node:fs/promises';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';

export const renameWithRetry = (from: string, to: string): Promise<void> =>
  retryWhileHeld(() => rename(from, to));
