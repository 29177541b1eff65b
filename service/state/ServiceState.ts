import { RequestLog } from '../http/RequestLog';
import { Accounts } from './Accounts';
import { Clock } from './Clock';
import { Files } from './Files';
import { Uploads } from './Uploads';

export interface StateOptions {
  password: string;
  /** Where made and uploaded files are kept. */
  folder: string;
  origin: string;
  /** Tasks take seconds, as for a person; otherwise they finish at their second query. */
  slow: boolean;
}

/** Everything the service knows. A reset makes a new one. */
export function createState(options: StateOptions) {
  return {
    slow: options.slow,
    clock: new Clock(),
    accounts: new Accounts(options.password),
    files: new Files(options.folder, options.origin),
    uploads: new Uploads(),
    log: new RequestLog(),
  };
}

export type ServiceState = ReturnType<typeof createState>;
