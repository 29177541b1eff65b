/*
 * Declares the calls by which a page controls its window, opens an address or quits for an update,
 * and three events that the host sends. The calls have no reply value, so a page learns only that
 * one has finished or was rejected.
 */
import { bridgeEvent, channel } from './channel';

export const programChannels = {
  openExternal: channel<(address: string) => void>('open-external'),
  setWindowMode: channel<(mode: 'auth' | 'workspace') => void>('set-window-mode'),
  closeWindow: channel<() => void>('close-window'),
  quitAppForUpdate: channel<() => void>('quit-app-for-update'),
  minimizeWindow: channel<() => void>('minimize-window'),
  toggleMaximizeWindow: channel<() => void>('toggle-maximize-window'),
};

export const programEvents = {
  onRegisterSuccess: bridgeEvent<{ phone: string }>('register-success'),
  onPasswordSuccess: bridgeEvent<{ scene: string; phone: string }>('password-success'),
  onNavigatePage: bridgeEvent<{ page: string }>('navigate-page'),
};
