/** The shell copies page-storage keys with these prefixes to its own journal, so that they survive a crash. */
export const STORED_KEY_PREFIXES = ['orvx', 'pose'] as const;

export type StoredKey = `${(typeof STORED_KEY_PREFIXES)[number]}${string}`;
