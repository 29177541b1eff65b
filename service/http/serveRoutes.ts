/*
 * Turns a list of route descriptions into Fastify routes that share one path through the service.
 * `openCall` logs the request and takes the scenarios that apply, `answerCall` runs their hooks
 * around the route's handler, and `send` writes the JSON reply. An error thrown in a hook, the
 * login check or the handler ends in `refuse`, except for `dropConnection`, which cuts the socket.
 * The log entry is opened first and filled in along the way, so refused requests are logged too.
 */
import { Readable } from 'node:stream';
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import { type Answer, dropConnection, type RequestKind } from '../scenarios/Scenario';
import type { ServiceState } from '../state/ServiceState';
import { alreadySent, type Call, type ReplyForm, type Route, type SignedInCall } from './Call';
import { findLeaks } from './findLeaks';
import { isRecord, text } from './read';
import { Refusal } from './refusals';

/** Registers routes: each request is logged, its login checked, carried out and answered with JSON. */
export function serveRoutes(app: FastifyInstance, current: () => ServiceState, routes: Route[]): void {
  for (const route of routes) {
    app.route({
      method: route.method,
      url: route.path,
      handler: async (request, reply) => {
        // Asked for once per request: the whole call then works on this one state, even if
        // `current` returns another by the time it ends.
        const state = current();
        const { form, kind } = route;
        const about =
          typeof kind === 'function' ? kind(state, request.params as Record<string, string>) : kind;
        await answerCall(openCall(state, request, reply, form, about), route);
        return reply;
      },
    });
  }
}

async function answerCall(call: Call, route: Route): Promise<void> {
  const answer: Answer = { status: 200, body: null, text: null };
  try {
    // Runs ahead of the login check and the handler, so a scenario that throws here stops the
    // request before the handler has changed anything.
    for (const { scenario, value } of call.scenarios) await scenario.before?.(call, value);
    if (route.older && !call.state.scenarios.has('routeMissing')) throw new Refusal('noSuchRoute');
    answer.body = await (route.open ? route.handle(call) : route.handle(signedIn(call)));
    // The handler has written to the reply itself, so neither the `after` hooks nor `send` may
    // touch it.
    if (answer.body === alreadySent) return;
    for (const { scenario, value } of call.scenarios) await scenario.after?.(answer, call, value);
  } catch (error) {
    if (error === dropConnection) {
      call.entry.outcome = 'dropped';
      // Hijacking tells Fastify that it no longer owns the reply; without it the framework would
      // still try to answer on the destroyed socket.
      call.reply.hijack();
      call.request.raw.socket.destroy();
      return;
    }
    return refuse(call, error, route);
  }
  send(call, answer);
}

/** Logs a request and finds the scenarios that apply to it. */
export function openCall(
  state: ServiceState,
  request: FastifyRequest,
  reply: FastifyReply,
  form: ReplyForm = 'bare',
  kind?: RequestKind,
): Call {
  const path = request.url.split('?', 1)[0] ?? '';
  // Uploaded bytes come as a stream, which is no body to look into.
  const body = isRecord(request.body) && !(request.body instanceof Readable) ? request.body : {};
  const params = request.params as Record<string, string>;
  const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '';
  const entry = state.log.open({
    time: state.clock.stamp(),
    method: request.method,
    path,
    kind: kind ?? null,
    account: state.accounts.holder(token)?.username ?? null,
    clientRequestId: text(body.client_request_id, body.client_op_id, params.clientRequestId) || null,
    body: 'password' in body ? { ...body, password: '…' } : body,
    leaks: findLeaks(path, body, token !== '' && (kind === 'storage' || kind === 'result')),
  });
  // `close` also follows a reply that went out in full, so `writableFinished` tells the two apart.
  // A client that leaves early turns even an `answered` entry into `dropped`.
  reply.raw.once('close', () => {
    if (!reply.raw.writableFinished) entry.outcome = 'dropped';
  });
  // The entry stores a missing kind as null; passing `kind` again hands the scenarios undefined
  // instead.
  const scenarios = state.scenarios.take({ ...entry, kind });
  if (scenarios.length > 0) entry.scenario = scenarios.map(({ name }) => name).join(', ');
  return {
    state,
    form,
    token,
    params,
    query: request.query as Record<string, string>,
    body,
    entry,
    scenarios,
    request,
    reply,
  };
}

function signedIn(call: Call): SignedInCall {
  // A shallow copy: the log entry, scenarios and reply are still the ones `answerCall` holds.
  return { ...call, account: call.state.accounts.signedIn(call.token) };
}

export function refuse(call: Call, error: unknown, route?: Route): void {
  const refusal = error instanceof Refusal ? error : refusalFor(error);
  call.entry.refusal = refusal.message;
  const account = call.state.accounts.holder(call.token);
  const more = account && route?.refused ? route.refused({ ...call, account }, refusal) : {};
  // Only the status sent and logged is replaced; the body and `refused` still go by the original
  // refusal.
  const status = route?.refusalStatus?.(refusal.status) ?? refusal.status;
  send(call, { status, body: { ...refusal.body, ...more }, text: null });
}

/** The framework names what a client did wrong by a 4xx; anything else is this service's own fault. */
function refusalFor(error: unknown): Refusal {
  // An error without a `statusCode` gives NaN, which fails both comparisons and so ends as
  // `internal`.
  const status = isRecord(error) ? Number(error.statusCode) : 500;
  if (status >= 400 && status < 500) return new Refusal('badRequest', String(error));
  console.error(error);
  return new Refusal('internal', String(error));
}

function send({ entry, reply }: Call, { status, body, text }: Answer): void {
  entry.status = status;
  entry.outcome = 'answered';
  reply
    .code(status)
    .header('content-type', 'application/json; charset=utf-8')
    .send(text ?? JSON.stringify(body));
}
