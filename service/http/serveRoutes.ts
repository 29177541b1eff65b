import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import type { ServiceState } from '../state/ServiceState';
import { alreadySent, type Call, type Route } from './Call';
import { isRecord, text } from './read';
import { Refusal } from './refusals';

/** Registers routes: each request is logged, its login checked, handled, and answered with JSON. */
export function serveRoutes(app: FastifyInstance, current: () => ServiceState, routes: Route[]): void {
  for (const route of routes) {
    app.route({
      method: route.method,
      url: route.path,
      handler: async (request, reply) => {
        const call = openCall(current(), request, reply);
        try {
          const answer = await (route.open ? route.handle(call) : route.handle(signIn(call)));
          if (answer !== alreadySent) send(call, 200, answer);
        } catch (error) {
          refuse(call, error);
        }
        return reply;
      },
    });
  }
}

export function openCall(state: ServiceState, request: FastifyRequest, reply: FastifyReply): Call {
  const path = request.url.split('?', 1)[0] ?? '';
  const body = isRecord(request.body) ? request.body : {};
  const entry = state.log.open(state.clock.stamp(), request.method, path);
  entry.body = body;
  entry.clientRequestId = text(body.client_request_id) || null;
  reply.raw.once('close', () => {
    entry.outcome = reply.raw.writableFinished ? 'answered' : 'dropped';
    if (reply.raw.writableFinished) entry.status = reply.raw.statusCode;
  });
  return {
    state,
    method: request.method,
    path,
    params: request.params as Record<string, string>,
    query: request.query as Record<string, string>,
    body,
    entry,
    request,
    reply,
  };
}

function signIn(call: Call) {
  const token = /^Bearer (.+)$/.exec(call.request.headers.authorization ?? '')?.[1] ?? '';
  const account = call.state.accounts.signedIn(token);
  call.entry.account = account.username;
  return { ...call, account, token };
}

export function refuse(call: Call, error: unknown): void {
  const refusal = error instanceof Refusal ? error : new Refusal('internal', String(error));
  if (!(error instanceof Refusal)) console.error(error);
  call.entry.schemaErrors.push(refusal.message);
  send(call, refusal.status, refusal.body);
}

function send(call: Call, status: number, body: unknown): void {
  call.reply
    .code(status)
    .header('content-type', 'application/json; charset=utf-8')
    .send(JSON.stringify(body));
}
