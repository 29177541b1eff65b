/** The shell copies page-storage keys with these prefixes to its own journal, so that they survive a crash. */
export const STORED_KEY_PREFIXES = ['orvx', 'pose'] as const;

export type StoredKey = `${(typeof STORED_KEY_PREFIXES)[number]}${string}`;

/** The journal of pose changes, which the home page looks into without the code of its page. */
export const posePendingKey = (accountScope: string) => `pose:pending:${accountScope}` as const;
