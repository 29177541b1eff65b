import { useState } from 'react';
import { readViewSetting, writeViewSetting } from './viewSettings';

const KEY = 'canvas-minimap-open';

export function useMinimapOpen() {
  const [open, setOpen] = useState(() => readViewSetting(KEY) === '1');
  return {
    open,
    toggle() {
      setOpen(!open);
      writeViewSetting(KEY, open ? '0' : '1');
    },
  };
}
