import type { ApiRequestPayload } from '../../contracts/bridge/cloudChannels';
import { assertGenerationV2Capabilities } from '../../contracts/generation-v2/assertGenerationV2Capabilities';
import { createLimiter } from '../../contracts/values/createLimiter';
import { recordText } from '../../contracts/values/fieldText';
import type { AccountSession } from '../../pages/api/AccountSession';
import { type ApiClient, createApiClient } from '../../pages/api/ApiClient';
import { memoryStorage } from '../../pages/api/testing/openTestPage';
import { beginAccountScope, isCurrentAccountScope } from '../../pages/base/accountScope';
import { enterSurroundings } from '../../pages/base/surroundings';
import { forgetWhenFull } from '../../pages/base/writeIfRoom';
import { forgetFinishedWork } from '../../pages/forms/batch/forgetFinishedWork';
import { LegacyImageRecovery } from '../../pages/tasks/recovery/LegacyImageRecovery';
import { readCapabilities } from '../../service/capabilities/readCapabilities';
import type { Account, Fault, FlowHistory, FlowSession } from './Flow';
import { HistoryUser } from './HistoryUser';
import { PageImage } from './system/openPicture';
import type { SimulatedHost } from './world/SimulatedHost';
import type { World } from './world/World';

forgetWhenFull(forgetFinishedWork);

const PHOTOS = 'https://photos.test/';

const capabilities = assertGenerationV2Capabilities(readCapabilities());

function connect(
  { service, network, chance }: World,
  { access_token: accessToken }: AccountSession,
): ApiClient {
  const api = createApiClient({ baseUrl: service.origin, accessToken });
  return {
    ...api,
    /** Pages ask for this large document all the time; to read it each time would take most of a history. */
    async getGenerationV2Capabilities() {
      await api.fetchUploadConfig();
      return capabilities;
    },
    // Uploads bypass the service. They always succeed, but a large one can take minutes.
    prepareUpload: async (file) => ({ upload_url: PHOTOS, object_key: recordText(file, ['filename']) }),
    uploadToOss: () => network.upload(),
    // A photo that is uploaded again gets another address.
    completeUpload: async (upload) => ({
      url: `${PHOTOS}${recordText(upload, ['object_key'])}?upload=${chance.between(1, 1e9)}`,
    }),
  };
}

/** The page's own `fetch`, with which it repeats a read that got no answer through the host. */
const openFetch =
  ({ apiRequest }: ReturnType<SimulatedHost['openBridge']>) =>
  async (url: string, request: Omit<ApiRequestPayload, 'url'>) => {
    const { status, body } = await apiRequest({ ...request, url, timeoutMs: 0 });
    if (status === 0) throw new TypeError('Failed to fetch');
    return { status, text: async () => body };
  };

/** Named locks, which end with their page. */
function pageLocks() {
  const queues = new Map<string, ReturnType<typeof createLimiter>>();
  return {
    request(name: string, step: () => Promise<unknown>) {
      const queue = queues.get(name) ?? createLimiter(1);
      queues.set(name, queue);
      return queue(step);
    },
  };
}

const withHistory = (pages: FlowSession, history: HistoryUser): FlowSession => ({
  act() {
    pages.act();
    history.retryResave();
  },
  look: () => pages.look?.(),
  unfinished: () => pages.unfinished(),
  close() {
    pages.close();
    history.close();
  },
  get faults(): Fault[] {
    return [...(pages.faults ?? []), [8, 'the user looks through the history', () => history.resaveAny()]];
  },
});

/** The client on the simulated computer: one page at a time, signed in, with the flow's pages open. */
export class SimulatedClient {
  account: Account = 'main';
  pages: FlowSession;
  private readonly world: World;
  private readonly history: FlowHistory;
  /** Counts the starts of the page. Timers and calls of an earlier one never finish. */
  private starts = 0;
  private accountChangedAt = 0;
  private recovery: LegacyImageRecovery | undefined;

  constructor(world: World, history: FlowHistory) {
    this.world = world;
    this.history = history;
    this.startPage();
    this.pages = this.openPages();
  }

  signIn(account: Account): void {
    this.signOut();
    this.account = account;
    this.pages = this.openPages();
  }

  /** What was sent before is still answered. */
  signOut(): void {
    this.pages.close();
    this.recovery?.stop();
    beginAccountScope();
    this.accountChangedAt = this.world.time.now();
    this.pages = { act() {}, unfinished: () => ['nobody is signed in'], close() {} };
  }

  /** Ends the page, the whole client or the computer without warning, and starts it again. */
  restart(what: 'page' | 'client' | 'computer', meanwhile?: () => void): void {
    const { storage, host } = this.world;
    if (what === 'client') storage.loseMemory();
    if (what === 'computer') storage.losePower();
    if (what !== 'page') host.ended(what === 'computer');
    host.pageEnded(this.accountChangedAt, this.history.isRecorded);
    meanwhile?.();
    this.startPage();
    this.pages = this.openPages();
  }

  private startPage(): void {
    const { time, chance, storage, host } = this.world;
    const start = ++this.starts;
    const isRunning = () => start === this.starts;
    const orvanta = host.openBridge(isRunning, this.history.bridge?.());
    Object.assign(globalThis, { orvanta, fetch: openFetch(orvanta), Image: PageImage });
    Object.defineProperty(globalThis, 'navigator', { value: { locks: pageLocks() }, configurable: true });
    const uuidTail = this.history.needsFullUuids ? '-0000-4000-8000-000000000000' : '';
    enterSurroundings({
      now: time.localNow,
      after: (milliseconds, step) => time.after(milliseconds, () => isRunning() && step()),
      randomUuid: () => chance.between(2 ** 28, 2 ** 32 - 1).toString(16) + uuidTail,
      storage,
      windowStorage: memoryStorage(),
      events: new EventTarget(),
    });
  }

  /** The legacy recovery runs beside every flow, as in the real client, and so does the history page once it is opened. */
  private openPages(): FlowSession {
    const { account, world } = this;
    const session = world.service.signIn(account);
    const api = connect(world, session);
    const scope = beginAccountScope(session);
    this.accountChangedAt = world.time.now();
    const signIn = { account, session, api, isCurrent: () => isCurrentAccountScope(scope) };
    this.recovery = new LegacyImageRecovery(api, session);
    this.recovery.start();
    const history = new HistoryUser(world, signIn);
    const pages = this.history.open({ ...signIn, history });
    // It also follows and saves what the flow's own page would have to. Who has saved there again looks there again.
    const needsHistory = this.history.readsHistory || world.resaved.length > 0;
    if (!needsHistory && world.chance.happens(0.5)) return pages;
    history.open();
    return withHistory(pages, history);
  }
}
