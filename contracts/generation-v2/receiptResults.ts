/*
 * Checks the result addresses and the output list of a finished task against each other and
 * against the count asked for. Each output is read on its own, then the list is checked for
 * repeated indexes and sorted, and finally its addresses replace the plain list. Anything that
 * contradicts itself throws a UserRefusal, so a caller gets either a consistent result or none.
 */
import { UserRefusal } from '../errors/customerMessage';
import { type PlainRecord, record } from '../values/records';
import { assetUrl, isIntegerWithin } from './fieldChecks';

export interface ReceiptOutput {
  index: number;
  status: 'completed' | 'failed';
  result_url?: string;
  error_code?: string;
}

interface Outcome {
  /** How many pictures or videos were asked for. */
  count: number;
  status: 'completed' | 'failed';
  /**
   * When true, a completed task may contain failed outputs.
   */
  partial: boolean;
}

/**
 * The results of a finished task. Each belongs to one output, so that a picture is never saved as another one
 * and a missing one is noticed.
 */
export function receiptResults(
  data: PlainRecord,
  { count, status, partial }: Outcome,
): { result_urls: string[]; outputs?: ReceiptOutput[] } {
  const listed = data.result_urls ?? [];
  if (!Array.isArray(listed) || listed.length > count) throw new UserRefusal('终态凭据结果数量无效');
  let urls = listed.map(assetUrl);
  const outputs = data.outputs ? readOutputs(data.outputs, count) : undefined;
  if (outputs) {
    // Outputs without an address drop out here, so with output 0 failed the addresses of 1, 2 and
    // 3 remain, in index order.
    const indexed = outputs.flatMap((output) => output.result_url ?? []);
    const isSame = urls.length === indexed.length && urls.every((url, place) => url === indexed[place]);
    if (urls.length > 0 && !isSame) throw new UserRefusal('终态凭据结果与原索引不一致');
    urls = indexed;
    if (status === 'failed' && outputs.some((output) => output.status !== 'failed')) {
      throw new UserRefusal('失败凭据不能包含成功输出');
    }
    if (status === 'completed' && !partial && outputs.some((output) => output.status === 'failed')) {
      throw new UserRefusal('部分失败不能标记为全部完成');
    }
  }
  // A list of addresses can't tell which picture is missing, so with several outputs each must be
  // listed, failed ones too.
  if (urls.length > 0 && count > 1 && outputs?.length !== count) {
    throw new UserRefusal('终态凭据必须保留完整的原输出索引');
  }
  if (urls.length > 0 && status === 'failed') throw new UserRefusal('失败凭据不能保存结果');
  return { result_urls: urls, ...(outputs && { outputs }) };
}

function readOutputs(value: unknown, count: number): ReceiptOutput[] {
  if (!Array.isArray(value) || value.length > count) throw new UserRefusal('终态凭据输出索引无效');
  const outputs = value.map((entry) => readOutput(entry, count));
  // Two entries with index 1 leave a set of size 1, which is less than 2.
  if (new Set(outputs.map((output) => output.index)).size < outputs.length) {
    throw new UserRefusal('终态凭据输出索引或状态无效');
  }
  // The sort works on the new array from map, so the reply keeps its order.
  return outputs.sort((a, b) => a.index - b.index);
}

function readOutput(value: unknown, count: number): ReceiptOutput {
  const { index, status, result_url, error_code: code } = record(value) ?? {};
  const url = result_url ?? undefined;
  if (!isIntegerWithin(index, 0, count - 1) || (status !== 'completed' && status !== 'failed')) {
    throw new UserRefusal('终态凭据输出索引或状态无效');
  }
  // Refuses control characters and anything over 120 characters.
  const isCode = typeof code === 'string' && code.length <= 120 && ![...code].some((letter) => letter < ' ');
  if (code !== undefined && code !== null && !isCode) throw new UserRefusal('终态凭据错误标记无效');
  if (status === 'failed' && url !== undefined) throw new UserRefusal('失败输出不能作为可保存结果');
  return {
    index,
    status,
    ...(url !== undefined && { result_url: assetUrl(url) }),
    ...(isCode && { error_code: code }),
  };
}
