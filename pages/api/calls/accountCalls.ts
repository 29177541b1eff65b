import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { recordText } from '../../../contracts/values/fieldText';
import type { AccountSession } from '../AccountSession';
import { firstAvailableRoute } from '../transport/firstAvailableRoute';
import type { ServiceConnection } from '../transport/ServiceConnection';
import { type AppVersionInfo, normalizeAppVersionInfo } from './appVersion';

interface LoginRequest {
  username: string;
  password: string;
  device_id: string;
}

interface NewSubaccount {
  username: string;
  phone?: string;
  name: string;
  password: string;
  permissions: string[];
  daily_point_limit: number | null;
  single_task_point_limit: number | null;
  total_point_limit: number | null;
}

/** Sign-in, profile, history and sub-accounts. */
export const accountCalls = (service: ServiceConnection) => {
  const fetchAccountHistory = (limit = 50, offset = 0) =>
    service.strict.get(`/account/history?${new URLSearchParams({ limit: `${limit}`, offset: `${offset}` })}`);
  const subaccountPath = (id: string | number) => `/account/subaccounts/${encodeURIComponent(String(id))}`;

  return {
    /** Sends no token, even from a signed-in client. A 2xx reply without a token is a refusal. */
    async login(request: LoginRequest): Promise<AccountSession> {
      const reply = await service.withToken('').post('/account/login', request);
      if (!recordText(reply, ['access_token'])) throw new ApiRequestError(200, reply);
      return reply as AccountSession;
    },
    logout: (token: string) => service.withToken(token).post('/account/logout'),
    fetchAccountProfile: () => service.get('/account/me'),
    fetchQuota: () => service.strict.get('/account/quota'),
    checkSession: () => service.strict.get('/account/session/check'),
    fetchFeaturePermissions: () => service.strict.get('/client/feature-permissions', { unwrap: false }),
    fetchAccountHistory,
    listHistory: () => fetchAccountHistory(),

    async checkAppVersion(currentVersion: string): Promise<AppVersionInfo> {
      const platform = globalThis.orvanta?.platform === 'darwin' ? 'mac' : 'windows';
      const query = new URLSearchParams({ appName: 'kivo', platform, currentVersion });
      return normalizeAppVersionInfo(await service.get(`/client/app/version?${query}`));
    },

    listSubaccounts: () => service.strict.get('/account/subaccounts'),
    createSubaccount: (account: NewSubaccount) =>
      service.strict.post('/account/subaccounts', { ...account, phone: account.phone || undefined }),
    updateSubaccount: (id: string | number, changes: Partial<NewSubaccount>) =>
      firstAvailableRoute(
        ['PATCH', 'PUT'].map((method) => () => service.strict.send(method, subaccountPath(id), changes)),
      ),
    deleteSubaccount: (id: string | number) =>
      firstAvailableRoute([
        () => service.strict.send('DELETE', subaccountPath(id)),
        () => service.strict.post(`${subaccountPath(id)}/delete`),
        () => service.strict.post(`${subaccountPath(id)}/disable`),
      ]),
  };
};
