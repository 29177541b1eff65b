import { RequestLog } from '../http/RequestLog';
import type { Scenario } from '../scenarios/Scenario';
import { ScenarioBook } from '../scenarios/ScenarioBook';
import { Accounts } from './Accounts';
import { Clock } from './Clock';
import { Files } from './Files';
import { Notices } from './Notices';
import { Prices } from './Prices';
import { Submissions } from './Submissions';
import { Tasks } from './Tasks';
import { Uploads } from './Uploads';

export interface StateOptions {
  password: string;
  /** Where made and uploaded files are kept. */
  folder: string;
  origin: string;
  /** Tasks take seconds, as for a person; otherwise they finish at their second query. */
  slow: boolean;
  /** Results are flat colours that a test can check by the pixel. */
  plain: boolean;
  /** The scenarios that can be ordered, by name. */
  scenarios?: Record<string, Scenario>;
}

/** Everything the service knows. A reset makes a new one. */
export function createState(options: StateOptions) {
  const clock = new Clock();
  const accounts = new Accounts(options.password);
  const uploads = new Uploads();
  const files = new Files(options.folder, options.origin, options.plain, uploads);
  const submissions = new Submissions();
  return {
    origin: options.origin,
    clock,
    accounts,
    files,
    submissions,
    tasks: new Tasks({ accounts, clock, files, submissions, slow: options.slow }),
    uploads,
    prices: new Prices(),
    quotes: new Map<string, number>(),
    notices: new Notices(clock),
    scenarios: new ScenarioBook(options.scenarios),
    log: new RequestLog(),
  };
}

export type ServiceState = ReturnType<typeof createState>;
