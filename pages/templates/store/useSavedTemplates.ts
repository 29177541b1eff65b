import { useEffect, useState } from 'react';
import { useShown } from '../../base/shown';
import { surroundings } from '../../base/surroundings';
import type { SavedTemplate } from './SavedTemplate';
import {
  loadSavedTemplates,
  refreshTemplateCacheFromDisk,
  TEMPLATE_STORE_CHANGE_EVENT,
} from './templateStore';

/** The account's templates, merged with the host's mirror. A hidden page catches up when it is shown. */
export function useSavedTemplates(): readonly SavedTemplate[] {
  const shown = useShown();
  const [templates, setTemplates] = useState(loadSavedTemplates);
  useEffect(() => {
    if (!shown) return;
    const read = () => setTemplates(loadSavedTemplates());
    const update = () => {
      read();
      refreshTemplateCacheFromDisk().then(read, () => {});
    };
    update();
    const { events } = surroundings;
    events.addEventListener(TEMPLATE_STORE_CHANGE_EVENT, update);
    return () => events.removeEventListener(TEMPLATE_STORE_CHANGE_EVENT, update);
  }, [shown]);
  return templates;
}
