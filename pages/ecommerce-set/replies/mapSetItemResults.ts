/*
 * Turns one reply about a set into a result for each asked image, keyed by its index.
 * `mapSetItemResults` picks the reader by the reply's `model_id`: `receiptResult` looks outputs up
 * by index, while `setTaskResult` accepts looser shapes and matches by index or by position. Both
 * judge from the reply alone, so no earlier result is carried over, and the task id is added
 * afterwards.
 */
import { ecommerceSetErrorText } from '../../../contracts/errors/ecommerceSetErrorText';
import { hasHttpScheme } from '../../../contracts/values/addresses';
import { recordText } from '../../../contracts/values/fieldText';
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { asPlainObject, type PlainRecord, recordsIn } from '../../../contracts/values/records';
import { resultUrlsFromResponse } from '../../api/taskReply';
import {
  isFailedStatusWord,
  isTerminalSetReply,
  replyErrorMessage,
  replyItemsOf,
  STATUS_FIELDS,
  setTaskStatusOf,
} from './setReplies';

export interface EcommerceSetItemResult {
  status: 'queued' | 'running' | 'succeeded' | 'failed';
  taskId?: string;
  /** It can stay on a running or failed image that had an earlier result. */
  url?: string;
  error?: string;
}

/** By image index, from 1. */
export type SetItemResults = Readonly<Record<number, EcommerceSetItemResult>>;

const URL_FIELDS = [
  'image_url',
  'imageUrl',
  'download_url',
  'downloadUrl',
  'result_url',
  'resultUrl',
  'output_url',
  'outputUrl',
  'url',
];

function receiptResult(receipt: PlainRecord, index: number): EcommerceSetItemResult {
  // Outputs count from 0 and images from 1, so image 2 reads the output whose `index` is 1.
  const matches = recordsIn(asPlainObject(receipt.data).outputs).filter(
    (output) => output.index === index - 1,
  );
  // Two outputs with the same index count as no match, since nothing tells which one belongs to
  // the image.
  const output = asPlainObject(matches.length === 1 && matches[0]);
  const url = recordText(output, ['result_url']);
  const isDone = output.status === 'completed' && hasHttpScheme(url);
  // A completed output without an http URL reads as running until the receipt is terminal. A
  // failed receipt fails even an image that has its URL.
  if (output.status === 'failed' || receipt.status === 'failed' || (receipt.terminal === true && !isDone)) {
    return { status: 'failed', error: `第 ${index} 张：服务端未生成有效结果` };
  }
  if (isDone) return { status: 'succeeded', url };
  return { status: output.status === 'pending' ? 'queued' : 'running' };
}

function setTaskResult(reply: unknown, index: number, place: number): EcommerceSetItemResult {
  const elements = replyItemsOf(reply);
  // One integer index is enough to match the whole list by index. If only `index: 2` is there,
  // image 1 gets nothing instead of the picture of image 2.
  const isIndexed = elements.some((element) => Number.isSafeInteger(element.index));
  const element = asPlainObject(
    isIndexed ? elements.find((entry) => entry.index === index) : elements[place],
  );
  const named = recordText(element, URL_FIELDS);
  // Saving would copy a file of this computer.
  const own = isLocalPreviewAsset(named) ? '' : named;
  // This fallback goes by position, which could give an indexed image the picture of another.
  const url = own || (isIndexed ? '' : resultUrlsFromResponse(reply)[place]);
  const [word, setWord] = [recordText(element, STATUS_FIELDS), setTaskStatusOf(reply)];
  const hasFailed = element.success === false || [word, setWord].some(isFailedStatusWord);
  // The set needn't have finished: a running reply with one URL gives image 1 as succeeded and
  // image 2 as running.
  if (url && !hasFailed) return { status: 'succeeded', url };
  if (!hasFailed && !isTerminalSetReply(reply)) {
    return { status: /queue|pending|排队/i.test(word || setWord) ? 'queued' : 'running' };
  }
  const fallback = isFailedStatusWord(setWord)
    ? replyErrorMessage(reply, '生成失败')
    : '服务端未返回该图片结果';
  // The element's own error wins over the set's.
  const reason = ecommerceSetErrorText(replyErrorMessage(element, fallback));
  return { status: 'failed', error: `第 ${index} 张：${reason}` };
}

/** Reads the reply of a task that makes a whole set, on the retired route or on generation-v2. */
export function mapSetItemResults(
  reply: unknown,
  items: readonly { index: number }[],
  taskId = '',
): SetItemResults {
  const fields = asPlainObject(reply);
  const read = (index: number, place: number) =>
    fields.model_id === 'image_gpt_2_5' ? receiptResult(fields, index) : setTaskResult(reply, index, place);
  return Object.fromEntries(items.map(({ index }, place) => [index, { ...read(index, place), taskId }]));
}
