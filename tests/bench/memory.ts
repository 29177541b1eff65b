import { againstBareBrowser } from './startedWindow';

/** Memory of all processes, against the bare browser with an empty page. */
export const name = 'memory';
export const aim = { goal: 1.25, atMost: 1.5 };

export const measure = () => againstBareBrowser((window) => window.memory());
