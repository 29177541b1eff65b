interface PairingSteps {
  /** Asks the user. */
  confirm(origin: string): Promise<boolean>;
  /** Saves the approvals, one call at a time. `origins` is evaluated when the call's turn comes. */
  persist(origins: () => string[]): Promise<void>;
}

export interface ExtensionPairing {
  /** Afterwards the origin is in the set exactly when the user approved it and the approval is saved. */
  request(origin: string): Promise<void>;
  /** Takes effect at once, also for dialogs that are still open, and even when saving fails. */
  revoke(): Promise<void>;
}

export function createExtensionPairing(
  approved: Set<string>,
  { confirm, persist }: PairingSteps,
): ExtensionPairing {
  /** Overlapping requests of one extension share a dialog. */
  const asking = new Map<string, Promise<void>>();
  /** Approved by the user, but not yet saved. */
  const saving = new Set<string>();
  const save = () => persist(() => [...new Set([...approved, ...saving])]);
  let revocations = 0;

  async function ask(origin: string): Promise<void> {
    const before = revocations;
    if (!(await confirm(origin)) || revocations !== before) return;
    saving.add(origin);
    try {
      await save();
      if (revocations === before) approved.add(origin);
    } finally {
      saving.delete(origin);
    }
  }

  return {
    request(origin) {
      const answer = asking.get(origin) ?? ask(origin).finally(() => asking.delete(origin));
      asking.set(origin, answer);
      return answer;
    },
    revoke() {
      revocations += 1;
      approved.clear();
      saving.clear();
      return save();
    },
  };
}
