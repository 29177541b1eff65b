import type { AccountSession } from '../../pages/api/AccountSession';
import { generationRoutes } from '../../service/routes/generation';
import { generationV2Routes } from '../../service/routes/generationV2';
import { uploadRoutes } from '../../service/routes/uploads';
import { createState, type ServiceState } from '../../service/state/ServiceState';
import type { Task, TaskStatus } from '../../service/state/Task';
import type { Chance } from './Chance';
import { openRoutes, type ServiceReply, type ServiceRequest } from './openRoutes';
import { ServiceMoods } from './ServiceMoods';
import type { SimulatedTime } from './SimulatedTime';

const PASSWORD = 'simulated';

/** What people at the service decide in the end about tasks that it lost sight of. */
const VERDICTS: { readonly [status in TaskStatus]?: TaskStatus } = {
  needs_review: 'completed',
  submission_unknown: 'timeout_refunded',
};

/** The practice service in the same process: its contract, its accounts and their points. */
export class SimulatedService {
  readonly origin = 'https://service.orvanta.test';
  /** All that was ever accepted, and so charged. */
  readonly tasks: Task[] = [];
  private readonly time: SimulatedTime;
  private readonly chance: Chance;
  private readonly tell: (text: string) => void;
  private readonly state: ServiceState;
  private readonly moods: ServiceMoods;
  private readonly call: ReturnType<typeof openRoutes>;
  /** How long the address of a result can be used; after that the service gives a new one. */
  private readonly addressLifeMs: number;

  constructor(time: SimulatedTime, chance: Chance, tell: (text: string) => void) {
    this.time = time;
    this.chance = chance;
    this.tell = tell;
    this.addressLifeMs = chance.pick([20_000, 300_000, Infinity, Infinity]);
    this.moods = new ServiceMoods(chance, (task) => this.accept(task));
    const options = { password: PASSWORD, folder: '', origin: this.origin, slow: false, plain: true };
    this.state = Object.assign(createState(options), { scenarios: this.moods });
    this.state.clock.now = time.now;
    this.call = openRoutes(this.state, [...generationRoutes, ...generationV2Routes, ...uploadRoutes]);
  }

  set isCalm(isCalm: boolean) {
    this.moods.isCalm = isCalm;
  }

  signIn(username: string): AccountSession {
    const { account, token } = this.state.accounts.signIn(username, PASSWORD, 'simulated');
    return { access_token: token, actor_user_id: account.id };
  }

  /** Nothing when it ends the connection without an answer. */
  async answer(request: ServiceRequest): Promise<ServiceReply | null> {
    const answer = await this.call(request);
    const { kind, clientRequestId, refusal } = this.state.log.entries.at(-1) ?? {};
    const [found] = /"recovery_state":"\w+"/.exec(answer?.text ?? '') ?? [];
    if (kind === 'submit' || kind === 'lookup') {
      this.tell(`  the service gets a ${kind} of ${clientRequestId}: ${refusal ?? found ?? 'accepted'}`);
    }
    return answer;
  }

  raisePrices(): void {
    for (const model of ['image_gpt_2_5', 'image_nanoBanana2', 'image_gpt']) this.state.prices.raise(model);
  }

  /** How often each request was received; one that was refused at its old price is sent again, and counts once. */
  received(): Map<string, number> {
    const counts = new Map<string, number>();
    for (const { kind, clientRequestId, refusal } of this.state.log.entries) {
      if (kind !== 'submit' || !clientRequestId || refusal === 'quoteChanged') continue;
      counts.set(clientRequestId, (counts.get(clientRequestId) ?? 0) + 1);
    }
    return counts;
  }

  /** Whether an address that was given for a result still leads to it. */
  isResultAt(address: string): boolean {
    const given = Number(new URL(address).searchParams.get('given'));
    return this.time.now() - given <= this.addressLifeMs;
  }

  private accept(task: Task): void {
    this.tasks.push(task);
    task.end.afterQueries = this.chance.between(1, 6);
    // Older models can answer with the picture itself, and then name no task.
    let isAnswer = task.route === 'legacy' && this.chance.happens(0.1);
    task.distort = (reply) => {
      const signed = this.withNewAddresses(task, reply);
      if (isAnswer) delete signed.task_id;
      isAnswer = false;
      return signed;
    };
    if (isAnswer) this.state.tasks.finish(task, task.end.status);
    this.decideLater(task);
  }

  private decideLater(task: Task): void {
    const verdict = VERDICTS[task.end.status];
    if (!verdict) return;
    const decide = () => {
      const isWaiting = task.status === task.end.status;
      task.end.status = verdict;
      if (isWaiting) this.state.tasks.finish(task, verdict);
    };
    this.time.after(this.chance.between(60_000, 1_800_000), decide, true);
  }

  private withNewAddresses({ outputs }: Task, reply: Record<string, unknown>): Record<string, unknown> {
    const given = `?given=${this.time.now()}`;
    const text = outputs.reduce((all, { url }) => all.replaceAll(url, url + given), JSON.stringify(reply));
    return JSON.parse(text);
  }
}
