import type { PlainRecord } from '../../contracts/values/records';

/** An operation that an outside agent asked this computer to perform. */
export interface ExternalLocalRun {
  id: string;
  feature_key: string;
  operation: string;
}

export interface ExternalLocalRunClaim extends ExternalLocalRun {
  lease_token: string;
  lease_expires_at: string;
  /** The only folder grants that this run may use. */
  directory_grant_ids: string[];
  input: unknown;
}

export interface ExternalLocalRunCompletion {
  device_id: string;
  lease_token: string;
  status: 'completed' | 'failed' | 'unknown';
  result: object;
  error?: { code: string; message: string };
}

type Operation = Omit<ExternalLocalRun, 'id'>;

export type ExternalRunJournal =
  | (Operation & { phase: 'claiming' })
  | (Operation & { phase: 'executing' | 'ready'; completion: ExternalLocalRunCompletion })
  | { phase: 'sent' };

/** The login and device that a polling loop works for. */
export interface RunnerLogin {
  account: string;
  deviceId: string;
  accessToken: string;
  /** Throws once the window's document or login has changed. */
  assertCurrent(): void;
}

export interface ExternalRunnerContext extends RunnerLogin {
  execute(claim: ExternalLocalRunClaim): Promise<unknown>;
  /** Null when the upload can no longer be confirmed. */
  recoverUpload(runId: string, leaseToken: string): Promise<PlainRecord | null>;
}

/** A refusal before any effect: the only failure that is reported as `failed` rather than `unknown`. */
export class ExternalInputError extends Error {
  readonly code = 'INVALID_LOCAL_INPUT';

  constructor(message = '本机操作参数不正确') {
    super(message);
  }
}

/** Keeps the run in `executing`, so that the next poll asks for the receipt again. */
export class ExternalUploadPendingError extends Error {
  readonly code = 'EXTERNAL_UPLOAD_PENDING';
}
