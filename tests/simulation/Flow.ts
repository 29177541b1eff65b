import type { AccountSession } from '../../pages/api/AccountSession';
import type { ApiClient } from '../../pages/api/ApiClient';
import type { Route } from '../../service/http/Call';
import type { HistoryUser } from './HistoryUser';
import type { ScenarioRates } from './world/RandomScenarios';
import type { World } from './world/World';

/** The accounts that sign in on the simulated computer. */
export const ACCOUNTS = ['main', 'other'] as const;
export type Account = (typeof ACCOUNTS)[number];

/** A way to spend points. Each history plays one flow; the faults and the checks are shared. */
export interface Flow {
  /** Selects the flow in `npm run simulate`. */
  name: string;
  /** How many `npm test` plays. Keep them to about five seconds of one core. */
  histories: number;
  /** For a flow with very long histories: `--histories N` plays only N divided by this. */
  countsAs?: number;
  /** Routes of the practice service besides those of image generation and uploads. */
  routes?: readonly Route[];
  /** Scenarios of the practice service that are applied at random, besides the shared ones. */
  scenarios?: ScenarioRates;
  /** Starts a history: draws the user's wishes from `world.chance`. */
  start(world: World): FlowHistory;
}

/** The user and their wishes. Outlives every restart, so it must not keep objects of the pages. */
export interface FlowHistory {
  /** Creates the flow's real page objects, after every start and every change of account. */
  open(signIn: SignIn): FlowSession;
  /** One entry for each charge that was not refunded, naming what was bought. Two equal entries were paid twice. */
  charged(): string[];
  /** The addresses of all results that must be files in the end; `address#n` for tile n of a collage. */
  due(): string[];
  /** The history page is always open; beside other flows, half of the time. */
  readsHistory?: boolean;
  /** The flow's own checks, once the history has settled. */
  violations?(): string[];
  /** The flow's protocol repeats an open request under its id, which the service must answer as before. */
  resendsRequests?: boolean;
  /** The flow checks the form of its request ids. Others get short ones, which keep the log readable. */
  needsFullUuids?: boolean;
  /** Whether the client has recorded a saved file. Without an answer, its path must be in page storage. */
  isRecorded?(picture: string, path: string): boolean | undefined;
  /** Further methods of `orvanta`, for one start of the client. Answers to an ended page are dropped. */
  bridge?(): Record<string, unknown>;
}

export interface SignIn {
  account: Account;
  session: AccountSession;
  api: ApiClient;
  history: HistoryUser;
  /** False after a sign-out or a restart; for actions that the user takes later. */
  isCurrent(): boolean;
}

/** The flow's pages during one sign-in. */
export interface FlowSession {
  /** Every few seconds: does what a user would do next, judging only by what the pages show. */
  act(): void;
  /** Just before each fault: notes what is on screen, without acting. */
  look?(): void;
  /** What this account still waits for. Must become empty once the faults have stopped. */
  unfinished(): string[];
  /** At a sign-out. A crash or a kill doesn't call it. */
  close(): void;
  /** Drawn together with the shared faults, whose weights add up to about 110. */
  faults?: readonly Fault[];
}

export type Fault = readonly [weight: number, name: string, inject: () => void];
