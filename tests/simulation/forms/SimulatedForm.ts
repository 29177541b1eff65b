import type { ImageForm } from '../../../pages/image/generation/imageForm';
import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';
import type { SignIn } from '../Flow';
import type { Wish } from './Wish';

/** The part of a page that sends paid requests. */
export interface SimulatedForm {
  /** While such a request is open, an equal press sends nothing; otherwise it is a new order. */
  waitsFor?(task: GenerationTask): boolean;
  /** The page is opened or closed, as when the business mode changes. Closing cancels nothing that was sent. */
  open(): void;
  close(): void;
  /** The button, with the form filled in for a wish. Impatient users press twice. */
  press(wish: Wish): void;
  /** The same, but the user doesn't press a button that charges for finished pictures again. */
  pressForMissing?(wish: Wish): void;
  /** What the page shows as open besides its cards. */
  unfinished?(): string[];
  /** The user changes a value and changes it back. */
  edit(): void;
  /** The user cancels what was not sent yet. */
  cancel(): void;
}

export type MakeForm = (signIn: SignIn) => SimulatedForm;

type Model = ImageForm['model'];

/** A form, and what users may order with it. */
export interface FormKind {
  make: MakeForm;
  models: readonly [Model, ...Model[]];
  /** How many pictures can be asked for at once. */
  least?: number;
  most: number;
  /** They come in one picture, which is cut; or each is made of a photo, by a request of its own. */
  kind?: 'collage' | 'batch';
}

export type FormKinds = readonly [FormKind, ...FormKind[]];
