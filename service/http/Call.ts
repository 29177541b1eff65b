import type { FastifyReply, FastifyRequest } from 'fastify';
import type { Account } from '../state/Accounts';
import type { ServiceState } from '../state/ServiceState';
import type { LogEntry } from './RequestLog';

/** One request on its way through the service. */
export interface Call {
  state: ServiceState;
  method: string;
  /** The path as asked for, without the query. */
  path: string;
  params: Record<string, string>;
  query: Record<string, string>;
  /** The JSON body; an empty record when there is none. */
  body: Record<string, unknown>;
  entry: LogEntry;
  request: FastifyRequest;
  reply: FastifyReply;
}

export interface SignedInCall extends Call {
  account: Account;
  token: string;
}

/** `wrappable` replies are sent bare or, when a scenario asks for it, inside the envelope; `bare` never change. */
export type ReplyForm = 'wrappable' | 'bare';

interface RouteAddress {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** With parameters as `:name`. */
  path: string;
  form: ReplyForm;
}

export type Route = RouteAddress &
  ({ open: true; handle(call: Call): unknown } | { open?: false; handle(call: SignedInCall): unknown });

/** What a handler returns when it has sent the reply itself, such as a file. */
export const alreadySent = Symbol('already sent');
