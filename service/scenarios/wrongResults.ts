/*
 * Gives each task accepted under the scenario a function that takes a reply and returns an altered
 * copy, leaving the reply it was handed untouched. The helper below picks the addresses that no
 * longer fit.
 */
import { isRecord } from '../http/read';
import type { Scenario } from './Scenario';

/** The task completes, but its reply contradicts itself: `value` is none, fewer, more, duplicate or foreignTask. */
export const wrongResults: Scenario = {
  on: ['submit'],
  accepted(task, value) {
    task.distort = (reply) => {
      if (value === 'foreignTask') {
        return JSON.parse(JSON.stringify(reply).replaceAll(task.id, `${task.id}0`));
      }
      const changed = structuredClone(reply);
      // The addresses sit either under `data` or at the top of the reply.
      const holder = isRecord(changed.data) ? changed.data : changed;
      const urls = wrongUrls(value, holder.result_urls as string[]);
      holder.result_urls = urls;
      if ('outputs' in holder) {
        holder.outputs = urls.map((url, index) => ({ index, status: 'completed', result_url: url }));
      }
      return changed;
    };
  },
};

function wrongUrls(value: unknown, urls: string[]): string[] {
  const first = urls[0] ?? '';
  if (value === 'fewer') return urls.slice(0, -1);
  if (value === 'more') return [...urls, `${first}?more`];
  // One address becomes two, since a repeat needs a second entry to show.
  if (value === 'duplicate') return urls.length > 1 ? urls.map(() => first) : [first, first];
  return [];
}
