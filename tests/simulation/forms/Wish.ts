import type { ImageForm } from '../../../pages/image/generation/imageForm';
import type { Account } from '../Flow';
import type { Chance } from '../world/Chance';
import type { FormKinds } from './SimulatedForm';

/** What the user wants: to have some pictures, and to pay for them once. */
export interface Wish {
  /** Part of every prompt that is sent for it. */
  readonly name: string;
  readonly account: Account;
  /** Which of the client's forms it is for. */
  readonly form: number;
  readonly model: ImageForm['model'];
  readonly count: number;
  /** The photos that pictures are to be made of, each by a request of its own; else one without a name. */
  readonly allPhotos: readonly string[];
  /** Those of them that the user has in the form now. */
  photos: readonly string[];
  /** Those whose pictures the user has seen. */
  readonly made: Set<string>;
  /** The user has changed a setting that the model ignores. */
  hasOtherSetting: boolean;
  /** Once all pictures are made, the user regenerates one. */
  wantsAnother: boolean;
  /** How often the user has wanted each picture: twice after regenerating a finished one. */
  orders: number;
}

export const promptOf = ({ name }: Wish): string => `${name}，夏日海边`;

export function chooseWishes(chance: Chance, forms: FormKinds, mostWishes: number): Wish[] {
  return Array.from({ length: chance.between(1, mostWishes) }, (_, place) => {
    const form = chance.between(0, forms.length - 1);
    const { models, least = 1, most, kind } = forms[form] ?? forms[0];
    const model = chance.pick(models);
    const count = chance.between(least, most);
    const photos = Array.from({ length: count }, (_, index) => `photo-${place + 1}-${index + 1}.png`);
    const allPhotos = kind === 'batch' ? photos : [''];
    // Only single pictures of Vessa 3.5 can be regenerated.
    const canHaveAnother = !kind && (model !== 'image_gpt_2_5' || count === 1);
    return {
      name: `愿望${place + 1}`,
      account: chance.pick<Account>(['main', 'main', 'other']),
      form,
      model,
      count,
      allPhotos,
      photos: allPhotos,
      made: new Set<string>(),
      hasOtherSetting: false,
      wantsAnother: canHaveAnother && chance.happens(0.3),
      orders: 1,
    };
  });
}
