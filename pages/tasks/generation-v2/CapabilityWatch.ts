import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { GenerationV2Capabilities } from '../../../contracts/generation-v2/GenerationV2Capabilities';
import { pauseAfterFailures } from '../../base/createPollBackoff';
import { isWithin } from '../../base/isWithin';
import { surroundings } from '../../base/surroundings';
import type { ImageCalls } from './ImageRequestContext';
import { noCapability, type RunnerCapability, runnerCapability } from './RunnerCapability';

/** Long enough for one press of the button; the service checks every request itself. */
const LONGEST_AGE_MS = 30_000;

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
    const capability = await this.read().then(
      (document) => runnerCapability(document, this.workflowId),
      (error) => noCapability(failureMessage(error).text),
    );
    this.tell(capability);
    this.callOff();
    this.refusals = capability.available ? 0 : this.refusals + 1;
    if (this.refusals > 0) this.latest = null;
    if (this.refusals > 0 && this.isWatching) {
      this.callOff = surroundings.after(pauseAfterFailures(this.refusals), () => void this.check());
    }
    return capability.available;
  }

  /** Queries the service, bypassing the cache. */
  checkAnew(): Promise<boolean> {
    this.latest = null;
    return this.check();
  }
}
