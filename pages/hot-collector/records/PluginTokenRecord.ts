import { collectorPayload } from '../../../contracts/hot-collector/collectorPayload';
import { aliasReader } from './aliasReader';

/** A pairing token of the browser plugin, as the service lists it. It never holds the full token. */
export interface PluginTokenRecord {
  id: string;
  name: string;
  tokenPrefix: string;
  createdAt: string;
  expiresAt: string;
  lastUsedAt: string;
  status: string;
}

export function parsePluginToken(value: unknown, index: number): PluginTokenRecord {
  const aliasField = aliasReader(collectorPayload(value));
  const token = aliasField(['token', 'plain_token', 'plugin_token']);
  return {
    id: aliasField(['id', 'token_id']) || `token-${index + 1}`,
    name: aliasField(['name', 'label', 'remark']) || `授权码 ${index + 1}`,
    tokenPrefix:
      aliasField(['token_prefix', 'prefix', 'token_preview']) || (token ? `${token.slice(0, 8)}...` : '-'),
    createdAt: aliasField(['created_at']),
    expiresAt: aliasField(['expires_at', 'valid_until']),
    lastUsedAt: aliasField(['last_used_at', 'used_at']),
    status: aliasField(['status', 'state']) || 'active',
  };
}

/** The service returns the full token only once, in this reply. */
export const parseCreatedPluginToken = (reply: unknown): { token: string; record: PluginTokenRecord } => ({
  token: aliasReader(collectorPayload(reply))(['plain_token', 'token', 'plugin_token', 'secret']),
  record: parsePluginToken(reply, 0),
});
