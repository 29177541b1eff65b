import { loadGenerationTasks } from '../../../pages/tasks/records/generationTaskStore';
import type { Task } from '../../../service/state/Task';
import type { Account, Flow, FlowHistory } from '../Flow';
import { filesOf } from '../world/filesOf';
import type { World } from '../world/World';
import { FormUser, noteResults, type Replay } from './FormUser';
import { forgetPictureNames } from './pictureNames';
import type { FormKinds } from './SimulatedForm';
import { chooseWishes, type Wish } from './Wish';

/** A flow of pages that are a form with task cards: the user presses, reads the cards and presses again. */
export const formFlow = (
  { mostWishes = 4, ...flow }: Omit<Flow, 'start'> & { mostWishes?: number },
  kinds: FormKinds,
): Flow => ({ ...flow, start: (world) => startForms(world, kinds, mostWishes) });

/** `replay` replaces a card's own button for one more picture. */
export function startForms(
  world: World,
  kinds: FormKinds,
  mostWishes: number,
  replay?: Replay,
): FlowHistory & { look(account: Account): void } {
  forgetPictureNames();
  const wishes = chooseWishes(world.chance, kinds, mostWishes);
  const wishesOf = (owner: Account) => wishes.filter(({ account }) => account === owner);
  return {
    look: (account) => noteResults(wishesOf(account), loadGenerationTasks()),
    open(signIn) {
      const forms = kinds.map(({ make }) => make(signIn));
      for (const form of forms) form.open();
      return new FormUser(world, signIn, forms, wishesOf(signIn.account), replay);
    },
    charged: () => wishes.flatMap((wish) => purchasesOf(wish, world.service.paidTasks())),
    due: () => world.service.paidTasks().flatMap(filesOf),
  };
}

/** Purchases beyond the ordered number repeat the entry of the first. */
const purchasesOf = ({ name, allPhotos, orders }: Wish, paid: readonly Task[]): string[] =>
  allPhotos.flatMap((photo) =>
    paid
      .map(({ request }) => JSON.stringify(request))
      .filter((text) => text.includes(`${name}，`) && text.includes(photo))
      .map((_, index) => `picture ${index < orders ? index + 1 : 1} of ${name} ${photo}`),
  );
