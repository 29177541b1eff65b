import type { ApiRequestPayload } from '../../contracts/bridge/cloudChannels';
import { assertGenerationV2Capabilities } from '../../contracts/generation-v2/assertGenerationV2Capabilities';
import { recordText } from '../../contracts/values/fieldText';
import type { AccountSession } from '../../pages/api/AccountSession';
import { type ApiClient, createApiClient } from '../../pages/api/ApiClient';
import { memoryStorage } from '../../pages/api/testing/openTestPage';
import { beginAccountScope } from '../../pages/base/accountScope';
import { enterSurroundings } from '../../pages/base/surroundings';
import { LegacyImageRecovery } from '../../pages/tasks/recovery/LegacyImageRecovery';
import { readCapabilities } from '../../service/capabilities/readCapabilities';
import { forms } from './forms/forms';
import type { SimulatedForm } from './forms/SimulatedForm';
import type { SimulatedHost } from './SimulatedHost';
import type { World } from './World';

const PHOTOS = 'https://photos.test/';

/** One sign-in: its pages are all open, as in the real client, and the recovery runs beside them. */
interface SignIn {
  session: AccountSession;
  api: ApiClient;
  forms: SimulatedForm[];
  recovery: LegacyImageRecovery;
}

const capabilities = assertGenerationV2Capabilities(readCapabilities());

function connect({ service, network }: World, { access_token: accessToken }: AccountSession): ApiClient {
  const api = createApiClient({ baseUrl: service.origin, accessToken });
  return {
    ...api,
    /** Pages ask for this large document all the time; to read it each time would take most of a history. */
    async getGenerationV2Capabilities() {
      await api.fetchUploadConfig();
      return capabilities;
    },
    // Photos go elsewhere. They always arrive, but a large one on a bad line takes minutes.
    prepareUpload: async (file) => ({ upload_url: PHOTOS, object_key: recordText(file, ['filename']) }),
    uploadToOss: () => network.upload(),
    completeUpload: async (upload) => ({ url: PHOTOS + recordText(upload, ['object_key']) }),
  };
}

/** The page's own road to the service, on which it asks once more where the host got no answer. */
const openFetch =
  ({ apiRequest }: ReturnType<SimulatedHost['openBridge']>) =>
  async (url: string, request: Omit<ApiRequestPayload, 'url'>) => {
    const { status, body } = await apiRequest({ ...request, url, timeoutMs: 0 });
    if (status === 0) throw new TypeError('Failed to fetch');
    return { status, text: async () => body };
  };

/** The client's page, from its start until it ends without a word. */
export class SimulatedClient {
  account = '';
  signedIn: SignIn | undefined;
  private readonly world: World;
  private signedInAt = 0;
  private isThere = true;

  constructor(world: World) {
    this.world = world;
    const { time, chance, storage, host } = world;
    const orvanta = host.openBridge(() => this.isThere);
    Object.assign(globalThis, { orvanta, fetch: openFetch(orvanta) });
    enterSurroundings({
      now: time.now,
      after: (milliseconds, step) => time.after(milliseconds, () => this.isThere && step()),
      randomUuid: () => chance.between(2 ** 28, 2 ** 32 - 1).toString(16),
      storage,
      windowStorage: memoryStorage(),
      events: new EventTarget(),
    });
  }

  signIn(account: string): void {
    this.signOut();
    const { service, time } = this.world;
    const session = service.signIn(account);
    const api = connect(this.world, session);
    beginAccountScope(session);
    const recovery = new LegacyImageRecovery(api, session);
    const pages = forms.map(({ make }) => make(api));
    this.account = account;
    this.signedInAt = time.now();
    this.signedIn = { session, api, forms: pages, recovery };
    recovery.start();
    for (const page of pages) page.open();
  }

  private signOut(): void {
    for (const page of this.signedIn?.forms ?? []) page.close();
    this.signedIn?.recovery.stop();
    beginAccountScope();
  }

  /** Alone, or with all of the client, or with the whole computer. Whatever it waits for, it hears no more. */
  end(what: 'page' | 'client' | 'computer'): void {
    const { storage, host } = this.world;
    this.isThere = false;
    if (what === 'client') storage.loseMemory();
    if (what === 'computer') storage.losePower();
    if (what !== 'page') host.ended();
    host.pageEnded(this.signedInAt);
  }
}
