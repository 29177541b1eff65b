import { againstBareBrowser } from './startedWindow';

/** To the first painted page, against the bare browser with an empty one. */
export const name = 'start';
export const aim = { goal: 1.1, atMost: 1.5 };

export const measure = () => againstBareBrowser((window) => window.timeToPaint());
