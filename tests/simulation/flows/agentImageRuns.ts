/*
 * Simulates a user who wants pictures from the agent's local conversations and sends each wish
 * again until a run for it exists that has not failed. The wishes are drawn once per account in
 * `start` and outlive a chat session, so a later session of the same account takes up the same
 * list. Each `act` sends the first missing wish, or reopens the page when no models have appeared
 * for long. The charged and due lists come from the service's paid tasks, not from what the page
 * shows.
 */
import type { AgentImageRun } from '../../../pages/agents/conversation/AgentConversation';
import { activeConversation } from '../../../pages/agents/conversation/AgentWorkspaceState';
import { LocalConversations } from '../../../pages/agents/local-mode/LocalConversations';
import { rememberOutputDir } from '../../../pages/api/outputFolders';
import { agentRuntimeSubject } from '../../../service/agent-runtime/agentRuntimeSubject';
import { resultUrls, type Task } from '../../../service/state/Task';
import type { Account, Flow, FlowSession, SignIn } from '../Flow';
import type { World } from '../world/World';

const MODELS = [
  'image_gpt',
  'image_gpt_2_5',
  'image_gpt_2_5',
  'image_nanoBanana2',
  'image_vessa2_5',
] as const;

interface Wish {
  text: string;
  model: string;
}

/**
 * The index makes each text unique within its account, as in `画 2 张「main 0」`, because runs are
 * matched to wishes by the whole text and charges by the part in brackets.
 */
const drawWishes = ({ chance }: World, account: Account): Wish[] =>
  Array.from({ length: chance.between(1, 2) }, (_, index) => ({
    text: `画 ${chance.between(1, 2)} 张「${account} ${index}」`,
    model: chance.pick(MODELS),
  }));

/** The run has ended, and none of its pictures was made. */
const hasFailed = ({ state, tasks }: AgentImageRun): boolean =>
  state === 'failed' && tasks.every(({ resultImages = [] }) => resultImages.length === 0);

/** This mode has no lookup for a legacy request: without a stored task id, only the history page finds its pictures. */
const canBeFollowed = ({ storage }: World, { route, id }: Task): boolean =>
  route !== 'legacy' || storage.text.includes(id);

function openChat(world: World, signIn: SignIn, wishes: readonly Wish[]): FlowSession {
  const { chance, time, service, log } = world;
  const { api, session } = signIn;
  let agent: LocalConversations;
  let openedAt = 0;
  function open(): void {
    agent = new LocalConversations({ api, session, businessMode: 'domestic' });
    openedAt = time.now();
    agent.start();
    agent.setShown(true);
  }
  function reopen(): void {
    agent.close();
    // A closed page drops the answer of a running save. The next one gets the same file from the host's receipt.
    world.host.excusedUntil = time.now();
    open();
  }
  const runs = () => agent.getState().conversations.flatMap((conversation) => conversation.runs);
  // With no runs at all, `every` holds and the wish is missing. A failed run that still brought
  // one picture counts as an answer, so its wish is not sent again.
  const missing = () =>
    wishes.filter(({ text }) => runs().every((run) => run.action.prompt !== text || hasFailed(run)));

  function send(): void {
    const [wish] = missing();
    const settings = activeConversation(agent.getState())?.settings;
    if (!wish || !settings || !signIn.isCurrent()) return;
    // The model must be patched before the send, which is given only the text.
    if (settings.model !== wish.model) agent.patch({ settings: { ...settings, model: wish.model } });
    log(`the user sends ${wish.text}`);
    void agent.send(wish.text);
  }

  // A run whose first task is unknown to the service is not waited for. A completed run still is
  // while one of its tasks has the status 保存失败.
  function isAwaited({ state, tasks }: AgentImageRun): boolean {
    const task = service.state.submissions.findAny(tasks[0]?.id ?? '')?.task;
    if (!task || !canBeFollowed(world, task)) return false;
    return !['completed', 'failed'].includes(state) || tasks.some(({ status }) => status === '保存失败');
  }

  open();
  return {
    act() {
      rememberOutputDir('multi_image', 'domestic', '/agent');
      // The wait counts from the latest opening, so each reopened page gets the full 15_000 again
      // before it is given up.
      if (agent.getState().availableModels.length === 0)
        return void (time.now() - openedAt > 15_000 && reopen());
      send();
      // The second send works out the missing wishes afresh, so it moves on to the next wish, or
      // does nothing, once the first one is listed as a run.
      if (chance.happens(0.2)) time.after(chance.between(50, 900), send);
    },
    unfinished: () => [
      ...missing().map(({ text }) => `${text} has no run: ${agent.getState().error}`),
      ...runs()
        .filter(isAwaited)
        .map(({ id, state }) => `${id} stays ${state}`),
    ],
    close: () => agent.close(),
    faults: [[8, 'the page is closed and opened again', reopen]],
  };
}

/** The agent's local-conversation mode, in which the page itself orders and saves the pictures of a reply. */
export const agentImageRuns: Flow = {
  name: 'agentImageRuns',
  histories: 150,
  routes: agentRuntimeSubject.routes,
  start(world) {
    const wishes = { main: drawWishes(world, 'main'), other: drawWishes(world, 'other') };
    const paid = () => world.service.paidTasks();
    return {
      open: (signIn) => openChat(world, signIn, wishes[signIn.account]),
      // From a request for `画 2 张「main 0」` this takes `「main 0」`, leaving out the number of
      // pictures. A request without such a label gives an empty string.
      charged: () => paid().map(({ request }) => /「.+?」/.exec(JSON.stringify(request))?.[0] ?? ''),
      due: () =>
        paid()
          .filter((task) => canBeFollowed(world, task))
          .flatMap(resultUrls),
    };
  },
};
