import { createStore } from 'zustand/vanilla';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { typedPoints } from '../../../contracts/values/points';
import { asPlainObject } from '../../../contracts/values/records';
import { getDeviceId } from '../../api/rememberedLogin';
import { retryWhile } from '../../base/retryWhile';
import { surroundings } from '../../base/surroundings';
import { copyText } from '../../ui/copyText';
import { type AgentAccessCapabilities, isLocalFeature } from './accessCapabilities';
import type { AgentAccessGrant, agentAccessClient } from './agentAccessClient';
import { buildMcpClientConfig } from './buildMcpClientConfig';
import { validateGrantRequest } from './validateGrantRequest';

interface AccessForm {
  name: string;
  totalBudget: string;
  imageBudget: string;
  videoBudget: string;
  expiresDays: number;
  modes: string[];
  scopes: string[];
  directoryIds: string[];
}

export interface AccessState extends AccessForm {
  capabilities: AgentAccessCapabilities | null;
  grants: AgentAccessGrant[];
  directories: { id: string; name: string }[];
  loading: boolean;
  /** Empty, `create`, `directory`, or the id of the grant being revoked. */
  busy: string;
  error: string;
  /** `config` holds the secret: it is never rendered or stored. */
  created: { grantId: string; url: string; config: string; copied: boolean } | null;
}

export type AgentAccess = ReturnType<typeof createAgentAccess>;

const TRY_AGAIN_MS = 15_000;

const accessErrorText = (error: unknown): string => failureMessage(error, '操作未完成，请重试').text;

export const hasLocalScope = ({ capabilities, scopes }: AccessState): boolean =>
  capabilities?.features.some((feature) => scopes.includes(feature.key) && isLocalFeature(feature)) ?? false;

/** What leaving the page discards. Budgets, expiry and business modes stay. */
const perVisit = { name: '', scopes: [], directoryIds: [], directories: [], busy: '', created: null };

export function createAgentAccess(client: ReturnType<typeof agentAccessClient>) {
  const store = createStore<AccessState>(() => ({
    ...perVisit,
    totalBudget: '20',
    imageBudget: '',
    videoBudget: '',
    expiresDays: 7,
    modes: ['domestic'],
    capabilities: null,
    grants: [],
    loading: true,
    error: '',
  }));
  const { getState, setState, subscribe } = store;
  let generation = 0;
  let latestLoad = 0;
  /** What the form lacked at the last press. */
  let refusal = '';

  /** `set` ignores replies that arrive after the page was left. */
  function currentVisit() {
    const mine = generation;
    const isCurrent = () => generation === mine;
    return { isCurrent, set: (change: Partial<AccessState>) => void (isCurrent() && setState(change)) };
  }

  async function exclusively(
    busy: string,
    action: (visit: ReturnType<typeof currentVisit>) => Promise<void>,
  ) {
    if (getState().busy) return;
    const visit = currentVisit();
    setState({ busy, error: '' });
    await action(visit).catch((error) => visit.set({ error: accessErrorText(error) }));
    visit.set({ busy: '' });
  }

  function edit(change: Partial<AccessForm>): void {
    setState(({ error }) => ({ ...change, error: error === refusal ? '' : error }));
  }

  async function loadConnections(visit = currentVisit()): Promise<void> {
    const load = ++latestLoad;
    // An older reply may show a revoked connection as active.
    const set = (change: Partial<AccessState>) => load === latestLoad && visit.set(change);
    // An error stays until the answer: while loads are repeated, it would be read out each time.
    set({ loading: true });
    try {
      const [capabilities, grants] = await Promise.all([client.capabilities(), client.list()]);
      const scopes = getState().scopes.filter((key) =>
        capabilities.features.some((feature) => feature.key === key && feature.enabled),
      );
      // A mode without a tick box could never be unticked.
      const modes = getState().modes.filter((mode) => capabilities.business_modes.includes(mode));
      set({ capabilities, grants, scopes, modes, loading: false, error: '' });
    } catch (error) {
      set({
        capabilities: null,
        grants: [],
        error: accessErrorText(error),
        loading: false,
      });
      surroundings.after(TRY_AGAIN_MS, () => {
        if (load === latestLoad && visit.isCurrent()) void loadConnections(visit);
      });
    }
  }

  /** The host refuses until it has checked the login, for which it needs the network. */
  async function loadDirectories({ isCurrent, set }: ReturnType<typeof currentVisit>): Promise<void> {
    const directories = await retryWhile(isCurrent, () => orvanta.externalAgent.directories());
    if (directories) set({ directories });
  }

  function checked(...input: Parameters<typeof validateGrantRequest>) {
    try {
      return validateGrantRequest(...input);
    } catch (error) {
      refusal = accessErrorText(error);
      throw error;
    }
  }

  async function sendGrant(body: Parameters<typeof client.create>[0]) {
    try {
      const reply = await client.create(body);
      const url = asPlainObject(reply.connection).mcp_url;
      const config = buildMcpClientConfig(url, reply.secret);
      const grant = reply.grant as AgentAccessGrant | undefined;
      if (!grant?.id) throw new UserRefusal('连接回执不完整，请刷新连接列表核对');
      return { grant, created: { grantId: grant.id, url: String(url), config, copied: false } };
    } catch (error) {
      if (error instanceof ApiRequestError && error.status) throw error;
      // Without a refusal from the service, the grant may exist.
      throw new UserRefusal(`${accessErrorText(error)}。请先刷新连接列表核对，避免重复创建。`);
    }
  }

  return {
    getState,
    subscribe,
    edit,
    toggle(field: 'modes' | 'scopes' | 'directoryIds', value: string, isOn: boolean): void {
      const others = getState()[field].filter((entry) => entry !== value);
      edit({ [field]: isOn ? [...others, value] : others });
    },
    refresh: () => loadConnections(),
    closeConfig: () => setState({ created: null }),

    enter(): void {
      const visit = currentVisit();
      void loadDirectories(visit);
      void loadConnections(visit);
    },

    leave(): void {
      generation += 1;
      setState({ ...perVisit, loading: false });
    },

    createConnection: () =>
      exclusively('create', async ({ set, isCurrent }) => {
        const form = getState();
        if (!form.capabilities?.available) return;
        set({ created: null });
        const isLocal = hasLocalScope(form);
        if (isLocal) await orvanta.externalAgent.start(getDeviceId());
        if (!isCurrent()) return;
        const [total = '', image, video] = [form.totalBudget, form.imageBudget, form.videoBudget].map(
          typedPoints,
        );
        const input = {
          ...(isLocal && { device_id: getDeviceId(), directory_grant_ids: form.directoryIds }),
          budget_limits: { ...(image && { image }), ...(video && { video }) },
          name: form.name,
          scopes: form.scopes,
          business_modes: form.modes,
          max_total_points: total,
          expires_days: form.expiresDays,
        };
        const { features, limits } = form.capabilities;
        const { grant, created } = await sendGrant(checked(input, features, limits.max_expires_days));
        set({ created, name: '', grants: [grant, ...getState().grants.filter(({ id }) => id !== grant.id)] });
      }),

    addGrantDirectory: () =>
      exclusively('directory', async ({ set }) => {
        const folder = await orvanta.externalAgent.selectDirectory();
        if (!folder) return;
        const { directories, directoryIds } = getState();
        set({
          directories: [...directories.filter(({ id }) => id !== folder.id), folder],
          directoryIds: [...new Set([...directoryIds, folder.id])],
        });
      }),

    revokeConnection: (id: string) =>
      exclusively(id, async (visit) => {
        await client.revoke(id);
        if (getState().created?.grantId === id) visit.set({ created: null });
        await loadConnections(visit);
      }),

    async copyConnectionConfig(): Promise<void> {
      const { created } = getState();
      if (!created) return;
      const isCopied = (await copyText(created.config)) === 'copied';
      if (getState().created !== created) return;
      setState(isCopied ? { created: { ...created, copied: true } } : { error: '复制失败，请重试' });
    },
  };
}
