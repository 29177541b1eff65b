import { useState, useSyncExternalStore } from 'react';
import { readViewSetting, writeViewSetting } from './viewSettings';

export type CanvasColorMode = 'light' | 'dark';

const KEY = 'orvx.canvas.color-mode';

const systemPreference = () => matchMedia('(prefers-color-scheme: dark)');

function readColorMode(): CanvasColorMode | null {
  const stored = readViewSetting(KEY);
  return stored === 'light' || stored === 'dark' ? stored : null;
}

function followSystemColorMode(onChange: () => void) {
  const preference = systemPreference();
  preference.addEventListener('change', onChange);
  return () => preference.removeEventListener('change', onChange);
}

/** The mode that the user chose on this computer, else the system's. */
export function useColorMode() {
  const [chosen, setChosen] = useState(readColorMode);
  const prefersDark = useSyncExternalStore(followSystemColorMode, () => systemPreference().matches);
  const mode = chosen ?? (prefersDark ? 'dark' : 'light');
  const choose = (next: CanvasColorMode | null) => {
    setChosen(next);
    writeViewSetting(KEY, next);
  };
  return {
    mode,
    followsSystem: chosen === null,
    toggle: () => choose(mode === 'dark' ? 'light' : 'dark'),
    followSystem: () => choose(null),
  };
}

export type ColorModeControl = ReturnType<typeof useColorMode>;
