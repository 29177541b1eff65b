import { describeCopywritingError } from '../../../contracts/errors/describeHttpError';
import { contentFieldText } from '../../../contracts/values/fieldText';
import { paidCalls } from '../../../contracts/values/paidCalls';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';

const TEXT_FIELDS = [
  'content_type',
  'tone',
  'product_name',
  'category',
  'selling_points',
  'target_audience',
  'usage_scene',
  'offer',
  'avoid_terms',
  'client_request_id',
];

const contentPackageBody = (input: PlainRecord): PlainRecord => ({
  platform: input.platform === 'douyin' ? 'douyin' : 'xiaohongshu',
  ...Object.fromEntries(TEXT_FIELDS.map((name) => [name, contentFieldText(input[name])])),
});

/**
 * Copywriting. The reply holds the finished text and keeps its envelope, also when it reports a failure. Order through
 * `repeatLostOrders`.
 */
export const contentCalls = (service: ServiceConnection) => ({
  generateContentPackage: (input: PlainRecord) =>
    service.post('/client/content/generate', contentPackageBody(input), {
      unwrap: false,
      // As long as for pictures. Without a limit, a silent connection blocks the page until the next sign-in.
      timeoutMs: paidCalls.others.limitMs,
      errorMessage: describeCopywritingError,
    }),
});
