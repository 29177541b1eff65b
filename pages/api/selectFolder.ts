import { createStore } from 'zustand/vanilla';
import { pageWide } from '../base/surroundings';

/** Whether the last choice failed because the system showed no dialog. The workbench says so until it is acknowledged. */
export const folderDialogFailure = pageWide(() => createStore(() => ({ isShown: false })));

/** The folder that the user chose in the system's dialog; empty when there is none. */
export const selectFolder = (current?: string): Promise<string> =>
  orvanta.selectDirectory(current).catch(() => {
    folderDialogFailure().setState({ isShown: true });
    return '';
  });
