import type { RequestKind } from '../scenarios/Scenario';

interface RequestFacts {
  time: string;
  method: string;
  path: string;
  kind: RequestKind | null;
  account: string | null;
  clientRequestId: string | null;
  body: unknown;
  /** What must never leave the client and yet came. */
  leaks: string[];
}

export interface LogEntry extends RequestFacts {
  n: number;
  status: number | null;
  /** `held` until the reply leaves. */
  outcome: 'answered' | 'dropped' | 'held';
  scenario: string | null;
  /** Why it was refused, which the reply doesn't tell. */
  refusal: string | null;
  /** Where a body breaks the published schema. */
  schemaErrors: string[];
  /** What an upload brought: kind, name, type, size, sha256 and asset. */
  upload?: Record<string, unknown>;
}

/** Every request since the last reset, for the tests that read it. */
export class RequestLog {
  readonly entries: LogEntry[] = [];

  open(facts: RequestFacts): LogEntry {
    const entry: LogEntry = {
      n: this.entries.length + 1,
      ...facts,
      status: null,
      outcome: 'held',
      scenario: null,
      refusal: null,
      schemaErrors: [],
    };
    this.entries.push(entry);
    return entry;
  }
}
