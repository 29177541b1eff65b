/*
 * Plays a user who wants a fixed list of voices and videos, and orders them through the page's own
 * tracker and submitter. Each act starts a press unless one is still running, and a press submits
 * the wishes of one kind that have no open or finished task. The script text links a wish to its
 * listed task, its journal entry and its charge, so it must stay unique within a history. Wishes
 * are drawn once in `start`, so a page that is opened again goes on with the same list.
 */
import { type TaskKind, taskOutcome } from '../../../pages/digital-human/tasks/DigitalHumanTask';
import { pendingJournal } from '../../../pages/digital-human/tasks/pendingJournal';
import { TaskSubmitter } from '../../../pages/digital-human/tasks/TaskSubmitter';
import { TaskTracker } from '../../../pages/digital-human/tasks/TaskTracker';
import { digitalHumanSubject } from '../../../service/digital-human/digitalHumanSubject';
import type { Account, Flow, FlowSession, SignIn } from '../Flow';
import type { World } from '../world/World';

/** One voice or video that the user wants. Its script names it. */
interface Wish {
  kind: TaskKind;
  body: { script_text: string };
}

const drawWishes = ({ chance }: World, username: Account): Wish[] =>
  Array.from({ length: chance.between(2, 6) }, (_, index) => {
    const kind = chance.happens(0.5) ? 'tts' : 'video';
    return { kind, body: { script_text: `${kind} ${index} of ${username}`, voice_id: 'news_female' } };
  });

/** The user chooses the photo anew after every start, and it gets another address. */
function uploadPhoto({ service: { state } }: World, account: Account): string {
  const owner = state.accounts.named(account);
  if (!owner) throw new Error(`No account ${account}`);
  // The address comes from the number of assets before this one is added: with none stored it ends
  // in `0.png`, and the next upload gets `1.png`.
  const url = `https://photos.test/${state.uploads.assets.size}.png`;
  state.uploads.addAsset({ owner, kind: 'reference', url, name: 'photo.png', type: 'image/png', size: 1 });
  return url;
}

function openStudio(world: World, { account, api }: SignIn, wishes: readonly Wish[]): FlowSession {
  const { chance, service } = world;
  const photo = { avatar_image_url: uploadPhoto(world, account), authorization_confirmed: true };
  const tracker = new TaskTracker(api, () => {});
  const submitter = new TaskSubmitter(tracker);
  let stop = tracker.start();
  let loaded = false;
  let busy = false;

  // Gives one outcome for each listed task with this script, and an empty list when none is listed
  // with an id yet.
  const outcomes = ({ kind, body }: Wish) =>
    tracker
      .getState()
      [kind].filter(({ id, script }) => id && script === body.script_text)
      .map(taskOutcome);

  /** Presses for everything that isn't listed, also while its outcome is open. */
  async function press(): Promise<void> {
    // If either load rejects, `loaded` stays false and the next press loads both lists again.
    if (!loaded) await Promise.all([tracker.load('tts'), tracker.load('video')]);
    loaded = true;
    const kind = chance.happens(0.5) ? 'tts' : 'video';
    // `every` is true for an empty list, so a wish without a task is ordered as well as one with
    // only failures. Outcomes of `failed` and `done` together keep it out.
    const missing = wishes.filter(
      (wish) => wish.kind === kind && outcomes(wish).every((outcome) => outcome === 'failed'),
    );
    const requests = missing.map(({ body }) =>
      kind === 'video' ? { body: { ...body, ...photo }, photoFile: 'photo.png' } : { body },
    );
    if (requests.length > 0) await submitter.submit(kind, requests);
  }

  function unfinished(wish: Wish): string[] {
    const { script_text } = wish.body;
    // The journal is asked before the tracker: while an entry is open, the wish counts as
    // unadopted only if the service has a task for its request id.
    const open = pendingJournal.read().find(({ body }) => body.script_text === script_text);
    // A request that never reached the service stays open for good, and costs nothing.
    if (open)
      return service.state.submissions.findAny(open.clientRequestId)?.task
        ? [`${script_text} is not adopted`]
        : [];
    return outcomes(wish).includes('done') ? [] : [`${script_text} is not done`];
  }

  function reopen(): void {
    // The old tracker run must be stopped first, because the next line overwrites the only handle
    // to it.
    stop();
    stop = tracker.start();
  }

  return {
    act() {
      if (busy) return;
      busy = true;
      void press()
        .catch(() => {})
        .finally(() => {
          busy = false;
        });
    },
    unfinished: () => wishes.flatMap(unfinished),
    // The arrow looks up `stop` when it is called, so it ends the run that `reopen` started last
    // and not the first one.
    close: () => stop(),
    faults: [[10, 'the page is left and shown again', reopen]],
  };
}

/** Voice and video requests. Results are saved only on request, so no file is due. */
export const digitalHuman: Flow = {
  name: 'digitalHuman',
  histories: 120,
  routes: digitalHumanSubject.routes,
  start(world) {
    const wishes = { main: drawWishes(world, 'main'), other: drawWishes(world, 'other') };
    return {
      open: (signIn) => openStudio(world, signIn, wishes[signIn.account]),
      charged: () => world.service.paidTasks().map(({ request }) => String(request.script_text)),
      due: () => [],
    };
  },
};
