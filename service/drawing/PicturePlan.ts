import type { Product } from './scenes';

/** A picture that the service owes. */
export interface PicturePlan {
  width: number;
  height: number;
  format: 'png' | 'jpeg';
  prompt: string;
  /** From 1, within the task. */
  number: number;
  /** The workflow it was asked for, such as `white_bg`. */
  workflow: string;
  /** One picture holding several, to be cut by the client. */
  grid: Grid | null;
  /** A file in `pictures/`, without its ending, in place of the one that the prompt suggests. */
  scene?: string;
  /** What its reference pictures show, in place of what the prompt names. */
  product?: Product;
}

export interface Grid {
  rows: number;
  columns: number;
}
