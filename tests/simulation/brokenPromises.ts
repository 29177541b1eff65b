import { dirname } from 'node:path';
import type { Task } from '../../service/state/Task';
import type { SavedPicture } from './SimulatedHost';
import type { Wish } from './Wish';
import type { World } from './World';

/** Which promises about money and pictures were broken, once everything has had its time. */
export function brokenPromises({ service, host }: World, wishes: readonly Wish[]): string[] {
  const received = [...service.received()].flatMap(([id, times]) =>
    times > 1 ? `the service received ${id} ${times} times` : [],
  );
  const paid = wishes.flatMap((wish) => overpaid(wish, service.tasks));
  const pictures = service.tasks.filter(({ charged }) => charged > 0).flatMap(picturesOf);
  const neglected = host.neglected.map((path) => `the client has forgotten where ${path} is`);
  return [
    ...received,
    ...paid,
    ...pictures.flatMap((picture) => savingFault(picture, host.saved)),
    ...neglected,
  ];
}

const isReplay = ({ clientRequestId }: Task) => clientRequestId.includes('-replay-');

/** Of each photo one picture was wanted, by one request. */
function overpaid({ name, allPhotos }: Wish, tasks: readonly Task[]): string[] {
  const paid = tasks.filter(({ charged }) => charged > 0);
  const of = (photo: string) =>
    paid.filter(({ request }) =>
      [`${name}，`, photo].every((part) => JSON.stringify(request).includes(part)),
    );
  return allPhotos.flatMap((photo) =>
    [of(photo).filter((task) => !isReplay(task)), of(photo).filter(isReplay)].flatMap((same) =>
      same.length > 1 ? `the user paid ${same.length} times for ${name} ${photo}` : [],
    ),
  );
}

/** What a task has brought; the four tiles of a collage are pictures of their own. */
function picturesOf({ outputs, request }: Task): string[] {
  const isCollage = request.workspace === 'product_main';
  return outputs
    .filter(({ failed }) => !failed)
    .flatMap(({ url }) => (isCollage ? [1, 2, 3, 4].map((tile) => `${url}#${tile}`) : [url]));
}

function savingFault(picture: string, saved: readonly SavedPicture[]): string[] {
  const copies = saved.filter((file) => file.picture === picture);
  if (copies.length === 0) return [`${picture} was paid and never saved`];
  const paths = copies.filter(({ isWanted, isKnown }) => !isWanted && isKnown).map(({ path }) => path);
  // Once the user has chosen another folder, all of them belong there.
  const folders = new Set(paths.map((path) => dirname(path)));
  return folders.size < paths.length ? [`${picture} was saved as ${paths.join(' and ')}`] : [];
}
