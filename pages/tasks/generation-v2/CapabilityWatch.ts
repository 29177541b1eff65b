import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { GenerationV2Capabilities } from '../../../contracts/generation-v2/GenerationV2Capabilities';
import { pauseAfterFailures } from '../../base/createPollBackoff';
import { isWithin } from '../../base/isWithin';
import { surroundings } from '../../base/surroundings';
import type { ImageCalls } from './ImageRequestContext';
import { noCapability, type RunnerCapability, runnerCapability } from './RunnerCapability';

/** Long enough for one press of the button; the service checks every request itself. */
const LONGEST_AGE_MS = 30_000;

/** Until there is an answer again, the form can't be used. A refusal lasts longer, and is asked about less often. */
const LONGEST_OUTAGE_PAUSE_MS = 30_000;

/**
 * Tracks the service's capabilities for one workflow. Retries while none is available, so one failed call doesn't
 * disable the form permanently.
 */
export class CapabilityWatch {
  private readonly api: Pick<ImageCalls, 'getGenerationV2Capabilities'>;
  private readonly workflowId: string;
  private readonly tell: (capability: RunnerCapability) => void;
  private latest: { document: GenerationV2Capabilities; readAt: number } | null = null;
  private isWatching = false;
  private refusals = 0;
  private callOff = () => {};

  constructor(
    api: Pick<ImageCalls, 'getGenerationV2Capabilities'>,
    workflowId: string,
    tell: (capability: RunnerCapability) => void,
  ) {
    this.api = api;
    this.workflowId = workflowId;
    this.tell = tell;
  }

  read = async (): Promise<GenerationV2Capabilities> => {
    const now = surroundings.now();
    if (!this.latest || !isWithin(LONGEST_AGE_MS, this.latest.readAt)) {
      this.latest = { document: await this.api.getGenerationV2Capabilities(), readAt: now };
    }
    return this.latest.document;
  };

  start(): void {
    this.isWatching = true;
    void this.check();
  }

  stop(): void {
    this.isWatching = false;
    this.callOff();
  }

  async check(): Promise<boolean> {
    let isAnswered = false;
    const capability = await this.read().then(
      (document) => {
        isAnswered = true;
        return runnerCapability(document, this.workflowId);
      },
      (error) => noCapability(failureMessage(error).text),
    );
    this.tell(capability);
    this.callOff();
    this.refusals = capability.available ? 0 : this.refusals + 1;
    if (this.refusals > 0) this.latest = null;
    if (this.refusals > 0 && this.isWatching) {
      const pause = pauseAfterFailures(this.refusals);
      const next = isAnswered ? pause : Math.min(pause, LONGEST_OUTAGE_PAUSE_MS);
      this.callOff = surroundings.after(next, () => void this.check());
    }
    return capability.available;
  }

  /** Queries the service, bypassing the cache. */
  checkAnew(): Promise<boolean> {
    this.latest = null;
    return this.check();
  }
}
