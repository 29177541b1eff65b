import { type ReadableStore, useSelector } from '../../base/useSelector';
import { readTemplateLock, TEMPLATE_LOCK_CHANGE_EVENT, templateLibraryLocked } from './templateLock';

type TemplateLockState = 'none' | 'locked' | 'unlocked';

const lockStore: ReadableStore<TemplateLockState> = {
  getState() {
    if (templateLibraryLocked()) return 'locked';
    return readTemplateLock() ? 'unlocked' : 'none';
  },
  subscribe(listener) {
    addEventListener(TEMPLATE_LOCK_CHANGE_EVENT, listener);
    return () => removeEventListener(TEMPLATE_LOCK_CHANGE_EVENT, listener);
  },
};

export const useTemplateLock = (): TemplateLockState => useSelector(lockStore);
