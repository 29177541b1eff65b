import { hasHttpScheme } from '../../../contracts/values/addresses';
import { textList } from '../../../contracts/values/fieldText';
import { asPlainObject, record } from '../../../contracts/values/records';

const FIELDS = ['video_urls', 'videoUrls', 'result_urls', 'resultUrls'];

/** The videos of a reply, which may also list cover or reference images. */
export function videoResultUrls(reply: unknown): string[] {
  const data = record(asPlainObject(reply).data) ?? asPlainObject(reply);
  const lists = FIELDS.map((field) => textList([data[field]].flat()).filter(hasHttpScheme));
  return [...new Set(lists.find((urls) => urls.length > 0))];
}
