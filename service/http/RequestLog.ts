export interface LogEntry {
  n: number;
  time: string;
  method: string;
  path: string;
  account: string | null;
  clientRequestId: string | null;
  status: number | null;
  /** `held` until the reply leaves. */
  outcome: 'answered' | 'dropped' | 'held';
  scenario: string | null;
  body: unknown;
  /** Why a request that breaks the contract was refused. */
  schemaErrors: string[];
  leaks: string[];
  /** What an upload brought: kind, name, type, size, sha256 and asset. */
  upload?: Record<string, unknown>;
}

/** Every request since the last reset, for the tests that read it. */
export class RequestLog {
  readonly entries: LogEntry[] = [];

  open(time: string, method: string, path: string): LogEntry {
    const entry: LogEntry = {
      n: this.entries.length + 1,
      time,
      method,
      path,
      account: null,
      clientRequestId: null,
      status: null,
      outcome: 'held',
      scenario: null,
      body: null,
      schemaErrors: [],
      leaks: [],
    };
    this.entries.push(entry);
    return entry;
  }
}
