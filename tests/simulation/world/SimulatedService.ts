import type { AccountSession } from '../../../pages/api/AccountSession';
import { accountRoutes } from '../../../service/routes/account';
import { generationRoutes } from '../../../service/routes/generation';
import { generationV2Routes } from '../../../service/routes/generationV2';
import { uploadRoutes } from '../../../service/routes/uploads';
import { createState, type ServiceState } from '../../../service/state/ServiceState';
import type { Task, TaskStatus } from '../../../service/state/Task';
import type { Flow } from '../Flow';
import type { Chance } from './Chance';
import { openRoutes, type ServiceReply, type ServiceRequest } from './openRoutes';
import { RandomScenarios } from './RandomScenarios';
import type { SimulatedTime } from './SimulatedTime';

const PASSWORD = 'simulated';

/** The final status that a manual review gives a task with an unknown outcome. */
const REVIEW_OUTCOMES: { readonly [status in TaskStatus]?: TaskStatus } = {
  needs_review: 'completed',
  submission_unknown: 'timeout_refunded',
};

/** The practice service in the same process: its contract, its accounts and their points. */
export class SimulatedService {
  readonly origin = 'https://service.orvanta.test';
  /** Faults of the simulation itself, such as a missing route. The client would take them for a lost connection. */
  readonly errors: string[] = [];
  private readonly tasks: Task[] = [];
  private readonly time: SimulatedTime;
  private readonly chance: Chance;
  private readonly log: (text: string) => void;
  readonly state: ServiceState;
  private readonly scenarios: RandomScenarios;
  private readonly call: ReturnType<typeof openRoutes>;
  /** How long the address of a result can be used; after that the service gives a new one. */
  private readonly addressLifeMs: number;
  private lastToken = '';

  constructor(flow: Flow, time: SimulatedTime, chance: Chance, log: (text: string) => void) {
    this.time = time;
    this.chance = chance;
    this.log = log;
    this.addressLifeMs = chance.pick([20_000, 300_000, Infinity, Infinity]);
    this.scenarios = new RandomScenarios(chance, flow.scenarios ?? {}, (task) => this.accept(task));
    const options = { password: PASSWORD, folder: '', origin: this.origin, slow: false, plain: true };
    this.state = Object.assign(createState(options), { scenarios: this.scenarios });
    this.state.clock.now = time.now;
    this.call = openRoutes(this.state, [
      ...(flow.routes ?? []),
      ...accountRoutes,
      ...generationRoutes,
      ...generationV2Routes,
      ...uploadRoutes,
    ]);
  }

  set isReliable(isReliable: boolean) {
    this.scenarios.isReliable = isReliable;
  }

  signIn(username: string): AccountSession {
    const { account, token } = this.state.accounts.signIn(username, PASSWORD, 'simulated');
    this.lastToken = token;
    return { access_token: token, actor_user_id: account.id };
  }

  /** Of the last sign-in: every call is refused from now on. */
  endLogin(how: 'expired' | 'replaced'): void {
    if (how === 'expired') this.state.accounts.signOut(this.lastToken);
    else this.state.accounts.replaceDevice(this.lastToken);
  }

  /** Null when the service drops the connection. */
  async answer(request: ServiceRequest): Promise<ServiceReply | null> {
    const answer = await this.call(request).catch((error: unknown) => {
      this.errors.push(String(error));
      return null;
    });
    const { kind, clientRequestId, refusal } = this.state.log.entries.at(-1) ?? {};
    const [found] = /"recovery_state":"\w+"/.exec(answer?.text ?? '') ?? [];
    if (kind === 'submit' || kind === 'lookup') {
      this.log(`  the service gets a ${kind} of ${clientRequestId}: ${refusal ?? found ?? 'accepted'}`);
    }
    return answer;
  }

  raisePrices(): void {
    for (const model of ['image_gpt_2_5', 'image_nanoBanana2', 'image_gpt']) this.state.prices.raise(model);
  }

  /** The request id of every submission. One that was refused at its old price may be sent again, and is left out. */
  received(): string[] {
    return this.state.log.entries.flatMap(({ kind, clientRequestId, refusal }) =>
      kind === 'submit' && clientRequestId && refusal !== 'quoteChanged' ? [clientRequestId] : [],
    );
  }

  /** The generation tasks that were accepted and not fully refunded. */
  paidTasks(): Task[] {
    return this.tasks.filter(({ charged }) => charged > 0);
  }

  /** Whether an address was given for a result, and is still valid. */
  isResultAt(address: string): boolean {
    const [file, given] = address.split('?given=');
    const isResult = this.tasks.some(({ outputs }) => outputs.some(({ url }) => url === file));
    return isResult && (!given || this.time.now() - Number(given) <= this.addressLifeMs);
  }

  private accept(task: Task): void {
    this.tasks.push(task);
    task.end.afterQueries = this.chance.between(1, 6);
    if (this.chance.happens(0.02)) this.keepWaiting(task);
    // Legacy models can answer with the picture itself, and then name no task.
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

  /** On busy days a picture can take an hour. */
  private keepWaiting({ end }: Task): void {
    const { afterQueries } = end;
    end.afterQueries = Infinity;
    const finish = () => {
      end.afterQueries = afterQueries;
    };
    this.time.after(this.chance.between(600_000, 3_600_000), finish, true);
  }

  private decideLater(task: Task): void {
    const outcome = REVIEW_OUTCOMES[task.end.status];
    if (!outcome) return;
    const decide = () => {
      const isWaiting = task.status === task.end.status;
      task.end.status = outcome;
      if (isWaiting) this.state.tasks.finish(task, outcome);
    };
    this.time.after(this.chance.between(60_000, 1_800_000), decide, true);
  }

  private withNewAddresses({ outputs }: Task, reply: Record<string, unknown>): Record<string, unknown> {
    const given = `?given=${this.time.now()}`;
    const text = outputs.reduce((all, { url }) => all.replaceAll(url, url + given), JSON.stringify(reply));
    return JSON.parse(text);
  }
}
