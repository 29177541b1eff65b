/*
 * Connects the agent API to conversations, turns and local runs. A message becomes a turn that
 * plays in the background while the request streams its events; another request can follow the
 * same turn by its id and a sequence number. Lookups start from the caller's own conversations, so
 * an id of another account is answered as unknown. A local run has to be claimed before it can be
 * completed, and the completion wakes the turn that waits for it.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Route, SignedInCall } from '../http/Call';
import { fields, text, whole } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Subject } from '../Subject';
import { dropConnection, type Scenario } from '../scenarios/Scenario';
import { orderedValue } from '../scenarios/ScenarioBook';
import { Conversation, conversations, conversationsOf } from './Conversation';
import { askedCount, playTurn } from './playTurn';
import { streamTurn } from './streamTurn';
import { Turn } from './Turn';

const models = ['image_nanoBanana2', 'image_gpt', 'image_gpt_2_5', 'image_nanoBanana2_1', 'image_vessa2_5'];
const CLAIM_MS = 5 * 60_000;

function found<Item extends { id: string }>(items: Item[], { params }: SignedInCall): Item {
  const item = items.find(({ id }) => id === params.id);
  if (!item) throw new Refusal('unknownRecord', `no ${params.id}`);
  return item;
}

const ownConversations = (call: SignedInCall) => conversationsOf(call.state, call.account);
const ownTurns = (call: SignedInCall) => ownConversations(call).flatMap(({ turns }) => turns);

/**
 * Pairs each run with its turn, which both claiming and completing need, and lifts the id to the
 * top level where `found` looks for it.
 */
function findRun(call: SignedInCall) {
  const runs = ownTurns(call).flatMap((turn) => turn.localRuns.map((run) => ({ id: run.id, run, turn })));
  return found(runs, call);
}

function createConversation({ state, account, body }: SignedInCall) {
  const conversation = new Conversation(state, account, text(body.title));
  // Applied before the conversation is stored, so a refused context leaves no conversation behind.
  conversation.changeContext(body.context);
  conversations(state).set(conversation.id, conversation);
  return conversation.toReply();
}

function acceptMessage(call: SignedInCall): Turn {
  const { body, state } = call;
  const conversation = found(ownConversations(call), call);
  const [clientRequestId, message] = [text(body.client_request_id), text(body.text)];
  // A repeated request id returns the turn it first created, so a resend is neither played nor
  // charged twice. The search covers all conversations of the account and comes before the checks
  // on the text, so even a resend with other text gets the first turn.
  const earlier = ownTurns(call).find(({ request }) => request.clientRequestId === clientRequestId);
  if (earlier) return earlier;
  // The limits are inclusive: 5000 characters and 100 references still pass.
  const isTooLong = message.length > 5000 || (Array.isArray(body.references) && body.references.length > 100);
  if (!clientRequestId || !message || isTooLong) throw new Refusal('badRequest', 'id, text or references');
  // The list is required here: an empty one is accepted, a missing one is refused.
  const references = conversation.addReferences(body.references);
  conversation.changeContext(body.context);
  // Read after the context change, so settings sent along with the message already apply to this
  // turn.
  const settings = fields(conversation.context.settings);
  const localSkill = orderedValue(call, 'localStep');
  const turn = new Turn(
    { clientRequestId, text: message, references, settings, localSkill, scenarios: call.scenarios },
    state.clock.stamp(),
  );
  // The first message names a conversation that still has this title; a title chosen by the client
  // stays.
  if (conversation.turns.length === 0 && conversation.title === '新的创作') {
    conversation.title = message.slice(0, 22);
  }
  // Has to come before `playTurn`, which uses the turn's place in this list to find the turns it
  // must wait for.
  conversation.turns.push(turn);
  // Not awaited, so the caller can stream the events while they arise. Errors from the script are
  // caught inside `playTurn`.
  void playTurn(conversation, turn);
  return turn;
}

function claimRun(call: SignedInCall) {
  const { run, turn } = findRun(call);
  const deviceId = text(call.body.device_id);
  // The device that holds the claim may ask again; another device is refused.
  const isTaken = run.claim !== undefined && run.claim.deviceId !== deviceId;
  if (!deviceId || isTaken || turn.hasEnded) throw new Refusal('badRequest', 'the run cannot be claimed');
  const deadline = new Date(call.state.clock.now() + CLAIM_MS).toISOString();
  // A repeated claim gets the first token and deadline back, so a client that lost the answer can
  // go on, and asking again does not extend the five minutes.
  run.claim ??= { deviceId, token: randomUUID(), deadline };
  const { skill, args, claim } = run;
  return { turn_id: turn.id, claim_token: claim.token, deadline_at: claim.deadline, skill, args };
}

function completeRun(call: SignedInCall) {
  const { run, turn } = findRun(call);
  const { device_id, claim_token } = call.body;
  if (!run.claim || run.claim.token !== claim_token || run.claim.deviceId !== device_id) {
    throw new Refusal('badRequest', 'wrong claim');
  }
  // The first completion stands. A repeat is answered with success but does not change the
  // outcome.
  run.completion ??= call.body;
  // Wakes `until` in `runLocally`, which tests for the completion after each change. Without it
  // the turn would wait until some other event or a stop.
  turn.changes.emit('change');
  return { success: true };
}

/** One reply of the local-conversation mode: it asks for pictures, which the client orders itself. */
function chatTurn({ body }: SignedInCall) {
  const last = Array.isArray(body.messages) ? body.messages.at(-1) : undefined;
  const prompt = text(fields(last).content);
  if (!prompt) throw new Refusal('badRequest', 'no message');
  const assets = Array.isArray(body.assets) ? body.assets : [];
  // Keeps the assets whose id appears in the prompt: with assets `a1` and `b2`, the prompt "use
  // a1" selects just `a1`.
  const asset_ids = assets.map((asset) => text(fields(asset).id)).filter((id) => prompt.includes(id));
  return {
    message: '好的，我按你的要求来生成图片。',
    action: {
      ...fields(body.settings),
      kind: 'generate_image',
      prompt,
      asset_ids,
      count: askedCount(prompt),
    },
  };
}

const route = (method: Route['method'], path: string, handle: (call: SignedInCall) => unknown): Route => ({
  method,
  path: `/client/agent/${path}`,
  form: 'bare',
  handle,
});

/** Read by the routes themselves: `localStep` takes a skill, the others an event count. */
const onMessages: Scenario = { on: { path: /^\/client\/agent\/conversations\/[^/]+\/messages$/ } };

/**
 * The conversation list shows the latest activity first. Sorting is stable, so the reversal before
 * it puts the newer of two conversations with equal times ahead. It reverses a fresh array and
 * leaves the stored order alone.
 */
export const agentRuntimeSubject: Subject = {
  routes: [
    route('GET', 'skills', () => ({ models, ready: true })),
    route('GET', 'capabilities', () => ({ models })),
    route('POST', 'turn', chatTurn),
    route('GET', 'conversations', (call) => ({
      items: ownConversations(call)
        .reverse()
        .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
        .slice(0, whole(call.query.limit, 50, 1, 100))
        .map((conversation) => conversation.toReply()),
    })),
    route('POST', 'conversations', createConversation),
    route('GET', 'conversations/:id', (call) => found(ownConversations(call), call).toReply()),
    route('PATCH', 'conversations/:id', (call) => {
      const conversation = found(ownConversations(call), call);
      conversation.changeContext(call.body.context);
      return conversation.toReply();
    }),
    {
      ...route('POST', 'conversations/:id/messages', (call) => {
        // Accepted before the reply is dropped or delayed, so the turn plays although the client
        // hears nothing yet. A resend with the same request id then finds it.
        const turn = acceptMessage(call);
        // A stream has no single answer for these two scenarios to drop or delay afterwards.
        if (orderedValue(call, 'replyLost') !== null) throw dropConnection;
        // Null converts to 0, so without this scenario the stream starts at once.
        const delaySeconds = Number(orderedValue(call, 'replyLate'));
        if (!delaySeconds) return streamTurn(call, turn, 0);
        return wait(delaySeconds * 1000, undefined, { ref: false }).then(() => streamTurn(call, turn, 0));
      }),
      kind: 'submit',
    },
    route('GET', 'turns/:id/events', (call) => {
      const afterSeq = whole(call.query.after_seq, 0, 0, Number.MAX_SAFE_INTEGER);
      return streamTurn(call, found(ownTurns(call), call), afterSeq);
    }),
    route('POST', 'turns/:id/stop', (call) => {
      // An ended turn ignores the event, so a late or repeated stop succeeds and keeps the first
      // reason.
      found(ownTurns(call), call).emit('done', { reason: 'stopped' });
      return { success: true };
    }),
    route('POST', 'runs/:id/claim', claimRun),
    route('POST', 'runs/:id/complete', completeRun),
  ],
  scenarios: {
    streamCut: onMessages,
    streamGap: onMessages,
    streamSilent: onMessages,
    localStep: onMessages,
  },
};
