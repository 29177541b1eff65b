import { compareBoards } from './compareBoards';

/** Frame time on the canvas with 5,000 cards against 10, while panning, zooming and dragging. */
export const name = 'board';
export const aim = { goal: 1.2, atMost: 1.5 };

export const measure = (): Promise<number> => compareBoards(1);
