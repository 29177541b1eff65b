import { channel } from './channel';

export interface ApiRequestPayload {
  url: string;
  /** GET when absent. */
  method?: string;
  headers?: Record<string, string>;
  /** Text, or bytes when `binary` is set. */
  body?: string | Uint8Array;
  binary?: boolean;
  /** Milliseconds; 0 or less means no limit, absent means the default of the path. */
  timeoutMs?: number;
}

export interface BridgeHttpResult {
  ok: boolean;
  /** 0 when no HTTP answer came, 408 when the host's time limit ran out. */
  status: number;
  statusText: string;
  body: string;
}

export interface DownloadBinaryRequest {
  url: string;
  headers?: Record<string, string>;
  /** A picture that the service has made, or a plain text. Without it: any picture, video or sound. */
  expected?: 'result' | 'text';
}

export interface DownloadBinaryResult {
  ok: boolean;
  status: number;
  statusText: string;
  contentType: string;
  bytes: Uint8Array;
}

export interface UpdatePackageRequest {
  url: string;
  sha256: string;
  size?: number;
  fileName?: string;
}

export interface UpdatePackageResult {
  ok: boolean;
  status: number;
  path: string;
  expectedSha256: string;
  actualSha256: string;
  size: number;
  message: string;
  reason?: 'invalid-sha256' | 'invalid-url' | 'download-error' | 'size-mismatch' | 'sha256-mismatch';
}

export interface RememberedLogin {
  username: string;
  password: string;
}

export interface OutfitDiagnosticEvent {
  requestId?: string;
  model?: string;
  phase?: string;
  status?: string | number;
  code?: string;
}

/** The reply of a call that may be refused because of its sender. */
export type RefusableResult = { ok: true } | { ok: false; code: string };

export const cloudChannels = {
  platformAccountSession: {
    bind: channel<(accessToken: string) => RefusableResult>('platform-account-session-bind'),
    clear: channel<() => RefusableResult>('platform-account-session-clear'),
  },
  apiRequest: channel<(request: ApiRequestPayload) => BridgeHttpResult>('api-request'),
  readRememberedLogin: channel<() => RememberedLogin>('remembered-login-read'),
  saveRememberedLogin: channel<(login: RememberedLogin) => { ok: true }>('remembered-login-save'),
  clearRememberedLogin: channel<() => { ok: true }>('remembered-login-clear'),
  /** Refuses an error document that was sent as the file. */
  downloadBinary: channel<(request: DownloadBinaryRequest) => DownloadBinaryResult>('download-binary'),
  downloadUpdatePackage:
    channel<(request: UpdatePackageRequest) => UpdatePackageResult>('download-update-package'),
  latestCompletedTask: channel<() => string>('latest-completed-task'),
  diagnosticLog: channel<() => string>('diagnostic-log'),
  outfitDiagnosticEvent: channel<(event: OutfitDiagnosticEvent) => void>('outfit-diagnostic-event'),
};
