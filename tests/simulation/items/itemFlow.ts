import type { Flow } from '../Flow';
import { filesOf } from '../world/filesOf';
import type { World } from '../world/World';
import { type ItemOrder, ItemUser } from './ItemUser';

/** A flow of a page that makes named items, each by a request of its own. Each account wants each of its items once. */
export const itemFlow = (flow: Omit<Flow, 'start'>, drawOrder: (world: World) => ItemOrder): Flow => ({
  ...flow,
  start(world) {
    const order = drawOrder(world);
    const memories = {
      main: { all: order.items, missing: new Set(order.items) },
      other: { all: order.items.slice(0, 1), missing: new Set(order.items.slice(0, 1)) },
    };
    const paid = () => world.service.paidTasks();
    return {
      open: (signIn) => new ItemUser(world, signIn, order, order.open(signIn), memories[signIn.account]),
      charged: () => paid().map(({ owner, request }) => `${owner.username}: ${order.itemOfRequest(request)}`),
      due: () => paid().flatMap(filesOf),
      bridge: order.bridge,
    };
  },
});

/** The name of the first photo that a request refers to, without its extension. */
export const photoOfRequest = (request: unknown): string =>
  /photos\.test\/([^"]+)\.png/.exec(JSON.stringify(request))?.[1] ?? '';
