import type { ApiClient } from '../../../pages/api/ApiClient';
import type { ImageForm } from '../../../pages/image/generation/imageForm';
import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';
import type { Wish } from './Wish';

/** A page of the client as far as the user's money is concerned. */
export interface SimulatedForm {
  /** While such a request is open, the same press again asks for nothing; otherwise for the same once more. */
  waitsFor?(task: GenerationTask): boolean;
  /** Shown; and left, which ends nothing that was sent. */
  open(): void;
  close(): void;
  /** The button, with the form filled in for a wish. Impatient users press twice. */
  press(wish: Wish): void;
  /** The user changes a value and changes it back. */
  edit(): void;
  /** The user gives up what was not sent yet. */
  cancel(): void;
}

export type MakeForm = (api: ApiClient) => SimulatedForm;

type Model = ImageForm['model'];

/** A form, and what users may wish of it. */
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
