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

function drawWishes({ chance, service }: World, username: Account): Wish[] {
  const owner = service.state.accounts.named(username);
  if (!owner) throw new Error(`No account ${username}`);
  const photo = {
    kind: 'reference',
    url: `https://photos.test/${username}.png`,
    name: 'photo.png',
    type: 'image/png',
    size: 1,
  };
  service.state.uploads.addAsset({ owner, ...photo });
  return Array.from({ length: chance.between(2, 6) }, (_, index) => {
    const kind = chance.happens(0.5) ? 'tts' : 'video';
    const video = kind === 'video' && { avatar_image_url: photo.url, authorization_confirmed: true };
    return {
      kind,
      body: { script_text: `${kind} ${index} of ${username}`, voice_id: 'news_female', ...video },
    };
  });
}

function openStudio({ chance, service }: World, { api }: SignIn, wishes: readonly Wish[]): FlowSession {
  const tracker = new TaskTracker(api, () => {});
  const submitter = new TaskSubmitter(tracker);
  let stop = tracker.start();
  let loaded = false;
  let busy = false;

  const outcomes = ({ kind, body }: Wish) =>
    tracker
      .getState()
      [kind].filter(({ id, script }) => id && script === body.script_text)
      .map(taskOutcome);

  /** Presses for everything that isn't listed, also while its outcome is open. */
  async function press(): Promise<void> {
    if (!loaded) await Promise.all([tracker.load('tts'), tracker.load('video')]);
    loaded = true;
    const kind = chance.happens(0.5) ? 'tts' : 'video';
    const missing = wishes.filter(
      (wish) => wish.kind === kind && outcomes(wish).every((outcome) => outcome === 'failed'),
    );
    if (missing.length > 0) await submitter.submit(kind, missing);
  }

  function unfinished(wish: Wish): string[] {
    const { script_text } = wish.body;
    const open = pendingJournal.read().find(({ body }) => body.script_text === script_text);
    // A request that never reached the service stays open for good, and costs nothing.
    if (open)
      return service.state.submissions.findAny(open.clientRequestId)?.task
        ? [`${script_text} is not adopted`]
        : [];
    return outcomes(wish).includes('done') ? [] : [`${script_text} is not done`];
  }

  function reopen(): void {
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
