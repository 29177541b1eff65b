import type { FastifyReply, FastifyRequest } from 'fastify';
import type { RequestKind } from '../scenarios/Scenario';
import type { AppliedScenario } from '../scenarios/ScenarioBook';
import type { Account } from '../state/Accounts';
import type { ServiceState } from '../state/ServiceState';
import type { LogEntry } from './RequestLog';
import type { Refusal } from './refusals';

/** One request on its way through the service. */
export interface Call {
  state: ServiceState;
  form: ReplyForm;
  /** The login it came with; the empty text when there is none. */
  token: string;
  params: Record<string, string>;
  query: Record<string, string>;
  /** The JSON body; an empty record when there is none. */
  body: Record<string, unknown>;
  entry: LogEntry;
  scenarios: AppliedScenario[];
  request: FastifyRequest;
  reply: FastifyReply;
}

export interface SignedInCall extends Call {
  account: Account;
}

/** `wrappable` replies are sent bare or, when a scenario asks for it, in an envelope; `bare` ones never change. */
export type ReplyForm = 'wrappable' | 'bare';

interface RouteFacts {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** With parameters as `:name`. */
  path: string;
  form: ReplyForm;
  kind?: RequestKind | ((state: ServiceState, params: Record<string, string>) => RequestKind | undefined);
  /** An address that only older services have; it answers once the newer one was declared missing. */
  older?: true;
  /** For a route that answers a shared refusal with a status of its own. */
  refusalStatus?(status: number): number;
  /** Told of a refusal; returns what the reply says besides. */
  refused?(call: SignedInCall, refusal: Refusal): Record<string, unknown>;
}

export type Route = RouteFacts &
  ({ open: true; handle(call: Call): unknown } | { open?: false; handle(call: SignedInCall): unknown });

/** What a handler returns when it has sent the reply itself, such as a file. */
export const alreadySent = Symbol('already sent');
