import type { ImageForm } from '../../pages/image/imageForm';
import type { Chance } from './Chance';
import { forms } from './forms/forms';

/** What the user wants: to have some pictures, and to pay for them once. */
export interface Wish {
  /** Stands in every prompt that is sent for it. */
  readonly name: string;
  readonly account: string;
  /** Which of the client's forms it is for. */
  readonly form: number;
  readonly model: ImageForm['model'];
  readonly count: number;
  /** When it is there, the user wants one more of the same. */
  wantsAnother: boolean;
  /** Raised when the user changes a value in the form, to get on. */
  version: number;
  /** What the user has seen come true. */
  isThere: boolean;
  isThereAgain: boolean;
}

export const promptOf = ({ name, version }: Wish): string => `${name}，第 ${version} 版`;

export function chooseWishes(chance: Chance): Wish[] {
  return Array.from({ length: chance.between(1, 4) }, (_, place) => {
    const form = chance.between(0, forms.length - 1);
    const { models, most, isCollage = false } = forms[form] ?? forms[0];
    const model = chance.pick(models);
    const count = chance.between(1, most);
    // Only single pictures of Vessa 3.5 can be made anew.
    const canHaveAnother = !isCollage && (model !== 'image_gpt_2_5' || count === 1);
    return {
      name: `愿望${place + 1}`,
      account: chance.pick(['main', 'main', 'other']),
      form,
      model,
      count,
      wantsAnother: canHaveAnother && chance.happens(0.3),
      version: 1,
      isThere: false,
      isThereAgain: false,
    };
  });
}
