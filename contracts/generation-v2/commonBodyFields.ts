import { UserRefusal } from '../errors/customerMessage';
import type { WireBusinessMode } from '../values/businessMode';
import { isNonBlankText } from '../values/fieldText';
import type { PlainRecord } from '../values/records';
import type { WorkspaceKey } from '../values/workspaces';
import { allowedKeys, isGiven } from './fieldChecks';

/** The fields that requests for pictures and for videos share. */
export interface CommonBody {
  business_mode: WireBusinessMode;
  workspace: WorkspaceKey;
  client_request_id?: string;
  prompt?: string;
  output_count: number;
}

/** A quote needs no request id, and never carries the fingerprint of another quote. */
export type GenerationV2BodyMode = 'quote' | 'submit';

export const COMMON_KEYS = [
  ...['model', 'business_mode', 'workspace', 'client_request_id'],
  ...['prompt', 'output_count', 'quote_fingerprint', 'image_refs'],
];

export function checkPlace(input: PlainRecord, keys: readonly string[], workspaces: readonly unknown[]) {
  allowedKeys(input, keys);
  const { business_mode: businessMode, workspace } = input;
  if (businessMode !== 'domestic' && businessMode !== 'cross') {
    throw new UserRefusal('业务模式必须为 domestic 或 cross');
  }
  if (typeof workspace !== 'string' || !workspaces.includes(workspace)) {
    throw new UserRefusal('当前模型不支持此工作区');
  }
  return { business_mode: businessMode, workspace } as const;
}

/** The prompt as a field of the body; none when the request may do without. */
export function checkPrompt({ prompt }: PlainRecord, isOptional = false): { prompt?: string } {
  if (prompt === undefined && isOptional) return {};
  if (typeof prompt === 'string' && (isOptional || prompt.trim() !== '')) return { prompt: prompt.trim() };
  throw new UserRefusal('请填写有效生成提示词');
}

/** The id is what recovers a paid request later, so it stays exactly as given. */
export function checkRequestId(
  input: PlainRecord,
  mode: GenerationV2BodyMode,
): { client_request_id?: string } {
  const id = input.client_request_id;
  if (mode !== 'submit' && !isGiven(input, 'client_request_id')) return {};
  if (isNonBlankText(id) && id.length <= 120) return { client_request_id: id };
  throw new UserRefusal('client_request_id 请求标识必须为 1–120 字符');
}
