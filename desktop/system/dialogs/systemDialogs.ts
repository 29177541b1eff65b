import type { Dialogs } from '../../Desktop';
import { macDialogs } from './macDialogs';
import { windowsDialogs } from './windowsDialogs';
import { zenityDialogs } from './zenityDialogs';

const dialogs: Partial<Record<NodeJS.Platform, Dialogs>> = { darwin: macDialogs, win32: windowsDialogs };

/** The dialogs of the system that this program runs on. */
export const systemDialogs = dialogs[process.platform] ?? zenityDialogs;
