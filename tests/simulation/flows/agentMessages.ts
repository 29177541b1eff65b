import { type PlainRecord, recordsIn } from '../../../contracts/values/records';
import { activeConversation } from '../../../pages/agents/conversation/AgentWorkspaceState';
import { isTurnFinished } from '../../../pages/agents/conversation/reduceTurnEvent';
import { AgentRuntime } from '../../../pages/agents/runtime/AgentRuntime';
import { pendingMessages } from '../../../pages/agents/runtime/pendingMessages';
import { readStoredJson } from '../../../pages/base/readStoredJson';
import { agentRuntimeSubject } from '../../../service/agent-runtime/agentRuntimeSubject';
import { conversations } from '../../../service/agent-runtime/Conversation';
import type { Turn } from '../../../service/agent-runtime/Turn';
import { isOpen, resultUrls } from '../../../service/state/Task';
import type { Account, Flow, FlowSession, SignIn } from '../Flow';
import { aPhoto } from '../forms/photoPages';
import { openAgentStreams } from '../world/openAgentStreams';
import type { World } from '../world/World';

/** The practice agent draws, searches the library on this computer, or has outfits prepared here and then draws. */
const REQUESTS = ['画 2 张主图', '画一张海报', '查找', '换装'] as const;
const PHOTOS = ['model.png', 'garment.png'];

const photoNamed = (name: string): File => Object.defineProperty(aPhoto(name), 'size', { value: 1 });

interface Chat {
  conversationId?: string;
  /** The messages that the user has not yet seen accepted. */
  unsent: string[];
}

function drawChat({ chance, service }: World, account: Account): Chat {
  const owner = service.state.accounts.named(account);
  if (!owner) throw new Error(`No account ${account}`);
  for (const name of PHOTOS) {
    const url = `https://photos.test/${account}-${name}`;
    service.state.uploads.addAsset({ owner, kind: 'product', url, name, type: 'image/png', size: 1 });
  }
  const message = (_: unknown, index: number) => `${chance.pick(REQUESTS)}「${account} ${index}」`;
  return { unsent: Array.from({ length: chance.between(1, 3) }, message) };
}

const servedTurns = ({ service }: World, account?: Account) =>
  [...conversations(service.state).values()].flatMap(({ owner, turns }) =>
    !account || owner.username === account ? turns : [],
  );

/** Without those that were refunded. They go on when their turn is stopped. */
const paidTasksOf = ({ service }: World, { request }: Turn) =>
  service.paidTasks().filter(({ clientRequestId }) => clientRequestId === request.clientRequestId);

function openChat(world: World, { account, api, session, isCurrent }: SignIn, chat: Chat): FlowSession {
  const { chance, time, log } = world;
  const agent = new AgentRuntime(api, session, 'domestic');
  agent.start();
  agent.setShown(true);

  function accepted(text: string): void {
    chat.unsent = chat.unsent.filter((other) => other !== text);
  }

  /** A message that comes back into the composer is sent again, unless the conversation shows it. */
  function send(): void {
    const conversation = activeConversation(agent.getState());
    if (!conversation || !isCurrent() || !agent.getState().ready) return;
    chat.conversationId ??= conversation.id;
    if (conversation.id !== chat.conversationId) {
      agent.setActiveId(chat.conversationId);
      return;
    }
    for (const { content } of conversation.messages) accepted(content);
    const missingPhoto = PHOTOS.find(
      (photo) => !conversation.assets.some(({ name }) => name.endsWith(photo)),
    );
    const text = chat.unsent[chance.between(0, chat.unsent.length - 1)];
    if (!text || agent.getState().uploading) return;
    if (missingPhoto && text.includes('换装'))
      return void agent.addFile(photoNamed(`${account}-${missingPhoto}`), conversation.id);
    // The same words with other settings or photos are another message.
    if (missingPhoto && chat.unsent.some((other) => other.includes('换装'))) return;
    const selectedAssetIds = PHOTOS.flatMap(
      (photo) => conversation.assets.find(({ name }) => name.endsWith(photo))?.id ?? [],
    );
    if (chance.happens(0.3) || conversation.selectedAssetIds.join() !== selectedAssetIds.join())
      agent.patch({ selectedAssetIds });
    if (activeConversation(agent.getState())?.selectedAssetIds.join() !== selectedAssetIds.join()) return;
    log(`the user sends ${text}`);
    void agent.send(text).then((isSent) => isSent && accepted(text));
  }

  function unfinished(): string[] {
    const pending = pendingMessages.read().map(({ body }) => body.text);
    const { turns, error } = agent.getState();
    const noted = recordsIn(readStoredJson(`orvx-agent-unsaved-v1:actor-${session.actor_user_id}`));
    // The client can't know which stopped turn a late result belongs to, nor that a stopped turn's task has failed.
    const isSaved = (url: string) => world.host.saved.some(({ picture }) => picture === url);
    const isOver = ({ turnId }: PlainRecord) =>
      servedTurns(world).some(
        (turn) =>
          turn.id === turnId &&
          turn.status === 'stopped' &&
          paidTasksOf(world, turn).every((task) => !isOpen(task) && resultUrls(task).every(isSaved)),
      );
    return [
      ...noted
        .filter((turn) => !turn.lateIds && !isOver(turn))
        .map((turn) => `${JSON.stringify(turn)} is not saved`),
      // A message that never reached the service stays pending for good, and costs nothing.
      ...chat.unsent.filter((text) => !pending.includes(text)).map((text) => `${text} is not sent: ${error}`),
      ...servedTurns(world, account).flatMap(({ id, request: { text }, reply }) => {
        const shown = turns[id];
        if (pending.includes(text)) return `${text} arrived and stays pending`;
        if (!shown || !isTurnFinished(shown)) return `the reply to ${text} has no end: ${error}`;
        return shown.text === reply ? [] : `the reply to ${text} reads ${shown.text}`;
      }),
    ];
  }

  function stopTurn(): void {
    const running = Object.values(agent.getState().turns).find((turn) => !isTurnFinished(turn));
    if (running) void agent.stop(running.id);
  }

  function hidePage(): void {
    agent.setShown(false);
    time.after(chance.between(100, 30_000), () => isCurrent() && agent.setShown(true));
  }

  return {
    act() {
      send();
      if (chance.happens(0.2)) time.after(chance.between(50, 900), send);
    },
    unfinished,
    close: () => agent.close(),
    faults: [
      [8, 'the user stops a turn', stopTurn],
      [8, 'the user looks at another page', hidePage],
    ],
  };
}

/** Messages to the service's agent, their streamed replies with the pictures to save, and their local steps. */
export const agentMessages: Flow = {
  name: 'agentMessages',
  histories: 150,
  routes: agentRuntimeSubject.routes,
  scenarios: {
    submit: [
      ['streamCut', 0.1, 4],
      ['streamGap', 0.1, 3],
    ],
  },
  start(world) {
    const chats = { main: drawChat(world, 'main'), other: drawChat(world, 'other') };
    const openStreams = openAgentStreams(world);
    const searched = new Set<string>();
    const violations: string[] = [];
    const isJournalled = (query: string) => world.storage.text.includes(`"query":"${query}"`);

    async function listLocalAssets({ query }: { query: string }) {
      if (searched.has(query)) violations.push(`the local search ${query} ran again`);
      if (!isJournalled(query)) violations.push(`the local search ${query} ran without a journal`);
      searched.add(query);
      await world.time.wait(world.chance.between(10, 20_000));
      return { items: [], total: 0, root: '' };
    }

    return {
      open: (signIn) => openChat(world, signIn, chats[signIn.account]),
      // Any turn can cost points, so a second one counts also when its task has failed.
      charged: () => servedTurns(world).map(({ request }) => request.text),
      // A message that arrived after a sign-out is still pending, and waits for its account.
      due: () =>
        servedTurns(world)
          .filter(({ request }) => !world.storage.text.includes(request.clientRequestId))
          .flatMap((turn) => paidTasksOf(world, turn).flatMap(resultUrls)),
      isRecorded(picture) {
        const turn = servedTurns(world).find((served) =>
          paidTasksOf(world, served).flatMap(resultUrls).includes(picture),
        );
        return !world.storage.text.includes(`"turnId":"${turn?.id}"`) || undefined;
      },
      violations: () => violations,
      bridge() {
        // A local step is free, and starts before its journal is on disk. It may run again if that write was lost.
        for (const query of searched) if (!isJournalled(query)) searched.delete(query);
        return { ...openStreams(), listLocalAssets };
      },
    };
  },
};
