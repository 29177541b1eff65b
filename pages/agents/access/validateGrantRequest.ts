/*
 * Turns the input for a new grant into the body to send. The name and total budget are trimmed,
 * and scopes and business modes lose their duplicates, before the checks run on the results. The
 * checks go in a fixed order, so the first that fails decides the message, and the body is built
 * only once they have all passed.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { type AgentAccessFeature, areBusinessModes, isLocalFeature } from './accessCapabilities';
import { isToken } from './buildMcpClientConfig';

export interface AgentAccessGrantRequest {
  device_id?: string;
  directory_grant_ids?: string[];
  budget_limits?: Partial<Record<'image' | 'video' | 'other', string>>;
  name: string;
  scopes: string[];
  business_modes: string[];
  max_total_points: string;
  expires_days: number;
}

/**
 * Up to eight digits before the point and two after it. "0.50" passes; "0.00" fits the pattern but
 * is not above zero; "007", "1." and an empty text do not fit.
 */
const isBudget = (text: string) => /^(?:0|[1-9]\d{0,7})(?:\.\d{1,2})?$/.test(text) && Number(text) > 0;

function check(isValid: boolean, message: string): void {
  if (!isValid) throw new UserRefusal(message);
}

/** Returns the body to send, or throws the first problem of the input. */
export function validateGrantRequest(
  input: AgentAccessGrantRequest,
  features: AgentAccessFeature[],
  maxDays = 365,
): AgentAccessGrantRequest {
  const { device_id, directory_grant_ids: folders = [], budget_limits = {}, expires_days } = input;
  const name = input.name.trim();
  const max_total_points = input.max_total_points.trim();
  const scopes = [...new Set(input.scopes)];
  const business_modes = [...new Set(input.business_modes)];
  // An unknown or disabled scope finds no feature here, so this list turns out shorter than the
  // scopes, which a later check compares.
  const chosen = features.filter(({ key, enabled }) => enabled && scopes.includes(key));
  const isLocal = chosen.some(isLocalFeature);
  const budgets = Object.values(budget_limits);

  // Spreading counts code points, so an emoji of two UTF-16 units counts as one character.
  check(name !== '' && [...name].length <= 80, '请填写 1–80 字的连接名称');
  check(isBudget(max_total_points), '请填写有效的点数预算，须大于 0 且最多保留 2 位小数');
  check(
    Number.isInteger(expires_days) && expires_days >= 1 && expires_days <= maxDays,
    `有效期须为 1–${maxDays} 天`,
  );
  check(scopes.length > 0, '请至少选择一个授权功能');
  check(chosen.length === scopes.length, '所选功能尚未接通或当前账号无权使用');
  check(business_modes.length > 0 && areBusinessModes(business_modes), '请选择有效的业务范围');
  check(
    chosen.every((feature) => business_modes.every((mode) => feature.business_modes.includes(mode))),
    '部分功能不支持所选业务范围，请分别创建连接',
  );
  check(!isLocal || isToken(device_id, 128), '请先连接当前设备');
  // Counts the ids before duplicates are dropped: 21 entries are refused even if some repeat.
  check(folders.length <= 20 && folders.every((id) => /^[\w-]{1,100}$/.test(id)), '授权目录编号无效');
  check(budgets.every(isBudget), '分类点数预算须大于 0 且最多保留 2 位小数');

  return {
    ...(isLocal && { device_id }),
    ...(isLocal && folders.length > 0 && { directory_grant_ids: [...new Set(folders)] }),
    ...(budgets.length > 0 && { budget_limits }),
    name,
    scopes,
    business_modes,
    max_total_points,
    expires_days,
  };
}
