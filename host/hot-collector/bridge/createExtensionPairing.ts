interface PairingSteps {
  /** Asks the user. */
  confirm(origin: string): Promise<boolean>;
  /** Saves the approvals, one call at a time. `origins` is evaluated when the call's turn comes. */
  persist(origins: () => string[]): Promise<void>;
}

/** How long a refused extension isn't asked about again: extensions poll. */
const REFUSAL_MS = 5 * 60_000;

export interface ExtensionPairing {
  /** One dialog at a time. Afterwards the origin is in the set exactly when the user approved it and the approval is saved. */
  request(origin: string): Promise<void>;
  /** Lets refused extensions ask again at once. */
  forgetRefusals(): void;
  /** Takes effect at once, also for dialogs that are still open, and even when saving fails. */
  revoke(): Promise<void>;
}

export function createExtensionPairing(
  approved: Set<string>,
  { confirm, persist }: PairingSteps,
): ExtensionPairing {
  /** Overlapping requests of one extension share the dialog; those of others are refused meanwhile. */
  let asking: { origin: string; answer: Promise<void> } | null = null;
  /** When each refused extension may ask again. */
  const refused = new Map<string, number>();
  /** Approved by the user, but not yet saved. */
  const saving = new Set<string>();
  const save = () => persist(() => [...new Set([...approved, ...saving])]);
  let revocations = 0;

  async function ask(origin: string): Promise<void> {
    const before = revocations;
    const isTrusted = await confirm(origin);
    if (!isTrusted || revocations !== before) return;
    saving.add(origin);
    try {
      await save();
      if (revocations === before) approved.add(origin);
    } finally {
      saving.delete(origin);
    }
  }

  return {
    async request(origin) {
      if (asking) return asking.origin === origin ? asking.answer : undefined;
      if (Date.now() < (refused.get(origin) ?? 0)) return;
      const answer = ask(origin).finally(() => {
        asking = null;
        // Also when the approval could not be saved: on a full disk, the dialog would come back at every poll.
        if (!approved.has(origin)) refused.set(origin, Date.now() + REFUSAL_MS);
      });
      asking = { origin, answer };
      return answer;
    },
    forgetRefusals: () => refused.clear(),
    revoke() {
      revocations += 1;
      approved.clear();
      saving.clear();
      return save();
    },
  };
}
