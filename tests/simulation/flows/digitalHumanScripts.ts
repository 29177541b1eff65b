import { asPlainObject } from '../../../contracts/values/records';
import { Studio } from '../../../pages/digital-human/Studio';
import { digitalHumanSubject } from '../../../service/digital-human/digitalHumanSubject';
import type { Flow, FlowSession, SignIn } from '../Flow';
import type { World } from '../world/World';

/** A script call has no time limit. After this long the user opens the page again. */
const PATIENCE_MS = 10 * 60_000;

interface Writer {
  /** How many more times the user wants scripts generated or rewritten. */
  wanted: number;
  /** Numbers the presses, each of which is a purchase of its own. */
  presses: number;
}

function openStudio(
  { chance, time }: World,
  signIn: SignIn,
  writer: Writer,
  violations: string[],
): FlowSession {
  const { account, api, isCurrent } = signIn;
  let studio: Studio;
  let pressedAt = 0;
  let answered = 0;

  function open(): void {
    const own: Studio = new Studio({
      ...api,
      async generateDigitalHumanScript(request) {
        if (!isCurrent()) violations.push(`a script was ordered for ${account} after the sign-out`);
        const reply = await api.generateDigitalHumanScript(request);
        if (own === studio && asPlainObject(reply).script) answered += 1;
        return reply;
      },
    });
    studio = own;
  }

  async function press(): Promise<void> {
    const own = studio;
    const name = `${account} 的第 ${++writer.presses} 次`;
    const run = chance.happens(0.3) ? own.runScriptRewrite : own.runScriptGeneration;
    pressedAt = time.now();
    answered = 0;
    own.change({ productName: name, sellingPoints: '保温', count: String(chance.between(1, 3)) });
    own.change({ script: name, instruction: '更口语', drafts: [] });
    if (chance.happens(0.3)) time.after(chance.between(50, 900), () => isCurrent() && run());
    await run();
    if (own !== studio) return;
    const { message, form } = own.getState();
    if (message.tone === 'success') writer.wanted -= 1;
    // After a new sign-in, its studio gets them.
    if (isCurrent() && form.drafts.length < answered)
      violations.push(`${name} kept ${form.drafts.length} of ${answered} scripts`);
  }

  open();
  return {
    act() {
      if (studio.getState().busy && time.now() - pressedAt > PATIENCE_MS) open();
      if (!studio.getState().busy && writer.wanted > 0) void press();
    },
    unfinished: () =>
      writer.wanted > 0 ? [`${account} lacks scripts: ${studio.getState().message.text}`] : [],
    close() {},
  };
}

/**
 * Generating and rewriting scripts. The reply is the result and can't be looked up, and here each press asks for another
 * one: the checks are that no press pays twice, and that every script that arrives is kept.
 */
export const digitalHumanScripts: Flow = {
  name: 'digitalHumanScripts',
  histories: 300,
  routes: digitalHumanSubject.routes,
  start(world) {
    const drawWriter = (): Writer => ({ wanted: world.chance.between(2, 5), presses: 0 });
    const writers = { main: drawWriter(), other: drawWriter() };
    const violations: string[] = [];
    return {
      open: (signIn) => openStudio(world, signIn, writers[signIn.account], violations),
      charged: () =>
        world.service
          .paidTasks()
          .map(({ request }) =>
            [request.product_name, request.user_requirement, request.current_script].join(' '),
          ),
      due: () => [],
      violations: () => violations,
    };
  },
};
