import { dirname } from 'node:path';
import type { FlowHistory } from './Flow';
import type { SavedPicture } from './world/SimulatedHost';
import type { World } from './world/World';

/** The checks that all flows share, once a history has settled: sent once, paid once, saved once. */
export function findViolations({ service, host, resaved }: World, history: FlowHistory): string[] {
  // When its stored pictures can't all be saved, a re-save starts again from the service's.
  const wantedCopies = (picture: string) => {
    const task = service
      .paidTasks()
      .find(({ outputs }) => outputs.some(({ url }) => picture.startsWith(url)));
    const pressOf = (id = '') => id.replace(/-\d{1,2}$/, '');
    const folders = host.saved.flatMap((file) => (file.picture === picture ? dirname(file.path) : []));
    // A later press may have added the picture to a set, whose folder has its name.
    const covers = (id: string) =>
      pressOf(id) === pressOf(task?.clientRequestId) || folders.some((folder) => folder.endsWith(id));
    return 2 * resaved.filter(covers).length;
  };
  // While a picture is being saved, the user can name another folder. It may then be saved there, too.
  const isInPlace = ({ picture, path }: SavedPicture) => {
    const last = host.saved.findLast((file) => file.picture === picture && !file.isWanted);
    return !last || dirname(last.path) === dirname(path);
  };
  const received = history.resendsRequests ? [] : service.received();
  return [
    ...new Set(service.errors),
    ...repeated(received).map(([id, times]) => `the service received ${id} ${times} times`),
    ...repeated(history.charged()).map(([item, times]) => `the user paid ${times} times for ${item}`),
    ...history.due().flatMap((result) => savingViolations(result, host.saved, wantedCopies(result))),
    ...host.saved.filter(({ picture }) => !picture).map(({ path }) => `${path} is no whole picture`),
    ...host.forgotten.filter(isInPlace).map(({ path }) => `the client has forgotten where ${path} is`),
    ...(history.violations?.() ?? []),
  ];
}

function repeated(items: readonly string[]): [item: string, times: number][] {
  const counts = new Map<string, number>();
  for (const item of items) counts.set(item, (counts.get(item) ?? 0) + 1);
  return [...counts].filter(([, times]) => times > 1);
}

function savingViolations(result: string, saved: readonly SavedPicture[], wantedCopies: number): string[] {
  const copies = saved.filter((file) => file.picture === result);
  if (copies.length === 0) return [`${result} was paid and never saved`];
  // A file may be written again only if neither the page nor the host could record it.
  const isRecorded = ({ isKnown, lacksReceipt }: SavedPicture) => isKnown || !lacksReceipt;
  const paths = copies.filter((file) => !file.isWanted && isRecorded(file)).map(({ path }) => path);
  // Once the user has chosen another folder, all of them belong there.
  const folders = new Set(paths.map((path) => dirname(path)));
  return folders.size + wantedCopies < paths.length ? [`${result} was saved as ${paths.join(' and ')}`] : [];
}
