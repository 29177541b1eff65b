import { compareBoards } from './compareBoards';

/** The same as `board` at zoom 0.1, where a thousand cards are in view. */
export const name = 'boardFar';
export const aim = { goal: 1.5, atMost: 2 };

export const measure = (): Promise<number> => compareBoards(0.1);
