import type { BridgeHttpResult } from '../../../contracts/bridge/cloudChannels';
import type { Chance } from './Chance';
import type { ServiceReply, ServiceRequest } from './openRoutes';
import type { SimulatedService } from './SimulatedService';
import type { SimulatedTime } from './SimulatedTime';

/** A connection can swallow a call without a word. */
const never = () => new Promise<never>(() => {});

/** A request that was handed over travels on its own: it arrives also when the client has ended meanwhile. */
const LONGEST_REQUEST_MS = 150_000;
const LONGEST_REPLY_MS = 1_800_000;

export const noAnswer: BridgeHttpResult = { ok: false, status: 0, statusText: 'network-error', body: '{}' };
const answered = ({ status, text }: ServiceReply): BridgeHttpResult => ({
  ok: status >= 200 && status < 300,
  status,
  statusText: '',
  body: text,
});

const LONGEST_UPLOAD_MS = 240_000;

/** The way between the client and the service, which can lose a call or its reply, or take its time. */
export class SimulatedNetwork {
  isReliable = false;
  isDown = false;
  private readonly time: SimulatedTime;
  private readonly chance: Chance;
  private readonly service: SimulatedService;

  constructor(time: SimulatedTime, chance: Chance, service: SimulatedService) {
    this.time = time;
    this.chance = chance;
    this.service = service;
  }

  async carry(request: ServiceRequest): Promise<BridgeHttpResult> {
    if (this.isDown) return this.fail();
    await this.travel(LONGEST_REQUEST_MS);
    if (this.fails(0.08)) return this.fail();
    if (this.fails(0.04)) return { ...noAnswer, status: this.chance.pick([502, 503, 504]) };
    const answer = await this.service.answer(request);
    if (!answer || this.isDown || this.fails(0.08)) return this.fail();
    if (this.fails(0.02)) return { ...noAnswer, status: 504 };
    await this.travel(LONGEST_REPLY_MS);
    // A computer that sleeps hears it later.
    await this.time.wait(0);
    return answered(answer);
  }

  upload(): Promise<void> {
    const isLarge = this.fails(0.1);
    return this.time.wait(this.chance.between(100, isLarge ? LONGEST_UPLOAD_MS : 3_000));
  }

  /** Sooner or later the client hears that there is no connection; or it never does. */
  private async fail(): Promise<BridgeHttpResult> {
    if (this.fails(0.2)) await never();
    await this.time.wait(this.chance.between(1, 30_000));
    return noAnswer;
  }

  private travel(longestMs: number): Promise<void> {
    const isLate = this.fails(0.03);
    const duration = isLate ? this.chance.between(1_000, longestMs) : this.chance.between(1, 400);
    return this.time.wait(duration, true);
  }

  private fails(share: number): boolean {
    return !this.isReliable && this.chance.happens(share);
  }
}
