import { resultUrls, type Task } from '../../../service/state/Task';
import type { Flow } from '../Flow';
import type { World } from '../world/World';
import { type ItemOrder, ItemUser } from './ItemUser';

/** By the workspace of the request. */
const TILES: Readonly<Record<string, number>> = { buyer_show: 4, product: 4, product_main: 4, detail: 9 };

function filesOf(task: Task): string[] {
  const length = TILES[String(task.request.workspace)];
  return resultUrls(task).flatMap((url) =>
    length ? Array.from({ length }, (_, tile) => `${url}#${tile + 1}`) : url,
  );
}

/** A flow of a page that makes named items, each by a request of its own. Each account wants each of its items once. */
export const itemFlow = (flow: Omit<Flow, 'start'>, drawOrder: (world: World) => ItemOrder): Flow => ({
  ...flow,
  start(world) {
    const order = drawOrder(world);
    const missing = { main: new Set(order.items), other: new Set(order.items.slice(0, 1)) };
    const paid = () => world.service.paidTasks();
    return {
      open: (signIn) => new ItemUser(world, order, order.open(signIn), missing[signIn.account]),
      charged: () => paid().map(({ owner, request }) => `${owner.username}: ${order.itemOfRequest(request)}`),
      due: () => paid().flatMap(filesOf),
      bridge: order.bridge,
    };
  },
});

/** The name of the first photo that a request refers to, without its extension. */
export const photoOfRequest = (request: unknown): string =>
  /photos\.test\/([^"]+)\.png/.exec(JSON.stringify(request))?.[1] ?? '';
