import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject } from '../../../contracts/values/records';
import { parseConnectionUrl } from './buildMcpClientConfig';

export interface AgentAccessFeature {
  key: string;
  name: string;
  enabled: boolean;
  business_modes: string[];
  operations: string[];
  execution_location: 'cloud' | 'local' | 'local_and_cloud';
  reason: string | null;
}

export interface AgentAccessCapabilities {
  available: boolean;
  wallet_mode: 'shared' | 'separate';
  business_modes: string[];
  limits: { max_grants: number; max_expires_days: number };
  features: AgentAccessFeature[];
}

export const isLocalFeature = (feature: AgentAccessFeature): boolean =>
  feature.execution_location !== 'cloud';
export const areBusinessModes = (value: unknown): boolean =>
  isListOf(value, (mode) => mode === 'domestic' || mode === 'cross');

const isListOf = (value: unknown, accepts: (item: unknown) => boolean) =>
  Array.isArray(value) && value.every(accepts);
const isText = (value: unknown): value is string => typeof value === 'string';
const matches = (value: unknown, pattern: RegExp) => isText(value) && pattern.test(value);
const isLimit = (value: unknown) => Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 365;

function isFeature(value: unknown): boolean {
  const { key, name, enabled, business_modes, operations, execution_location, reason } = asPlainObject(value);
  return (
    matches(key, /^\w{1,80}$/) &&
    isText(name) &&
    typeof enabled === 'boolean' &&
    areBusinessModes(business_modes) &&
    Array.isArray(operations) &&
    operations.every(isText) &&
    (!enabled || operations.length > 0) &&
    matches(execution_location, /^(?:cloud|local|local_and_cloud)$/) &&
    (reason === null || isText(reason))
  );
}

function isWallet(value: unknown): boolean {
  const { kind, available_points: points } = asPlainObject(value);
  return (
    matches(kind, /^(?:shared|image|video)$/) && (points === null || matches(points, /^-?\d+(?:\.\d+)?$/))
  );
}

export function validateAgentAccessCapabilities(reply: unknown): AgentAccessCapabilities {
  const incompatible = new UserRefusal('连接服务信息不完整或版本不兼容，请更新后重试');
  const { schema_version, available, wallet_mode, business_modes, limits, connection, features, wallets } =
    asPlainObject(reply);
  const { max_grants, max_expires_days } = asPlainObject(limits);
  const { mcp_url, api_base_url } = asPlainObject(connection);
  const urls = [mcp_url, api_base_url];
  const hasHead =
    schema_version === 1 &&
    typeof available === 'boolean' &&
    matches(wallet_mode, /^(?:shared|separate)$/) &&
    areBusinessModes(business_modes) &&
    isLimit(max_grants) &&
    isLimit(max_expires_days) &&
    urls.every(isText);
  if (!hasHead) throw incompatible;
  urls.forEach(parseConnectionUrl);
  if (!isListOf(features, isFeature) || !isListOf(wallets, isWallet)) throw incompatible;
  const capabilities = reply as AgentAccessCapabilities;
  if (new Set(capabilities.features.map(({ key }) => key)).size < capabilities.features.length)
    throw incompatible;
  return capabilities;
}
