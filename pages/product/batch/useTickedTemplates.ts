import { useMemo, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { noteEntered } from '../../forms/batch/oldLastPress';
import { templatesForPage } from '../../templates/store/templateStore';
import { useSavedTemplates } from '../../templates/store/useSavedTemplates';
import { BATCH_TEMPLATE_CONCURRENCY, type BatchKind } from './BatchKind';

export type TickedTemplates = ReturnType<typeof useTickedTemplates>;

/**
 * The templates of a kind. When the list changes and none of them is ticked, the first three are; but not once an order
 * has begun, since the next press would pay for its photos again.
 */
export function useTickedTemplates(kind: BatchKind, businessMode: BusinessMode, hasBegun: boolean) {
  const stored = useSavedTemplates();
  const all = useMemo(() => templatesForPage(kind, businessMode, stored), [kind, businessMode, stored]);
  // A reread of the same list must not tick again what the user has unticked: each tick is paid for.
  const listKey = all.map(({ clientTemplateId }) => clientTemplateId).join();
  const [choice, setChoice] = useState({ listKey: '', ids: [] as readonly string[] });
  const ticked = useMemo(
    () => all.filter(({ clientTemplateId }) => choice.ids.includes(clientTemplateId)),
    [all, choice],
  );
  const choose = (ids: readonly string[]) => setChoice({ listKey, ids });
  if (choice.listKey !== listKey) {
    const kept = hasBegun || ticked.length > 0 ? ticked : all.slice(0, BATCH_TEMPLATE_CONCURRENCY);
    choose(kept.map(({ clientTemplateId }) => clientTemplateId));
  }
  return {
    all,
    ticked,
    tick(id: string, isTicked: boolean) {
      const isChosen = (each: string) => (each === id ? isTicked : choice.ids.includes(each));
      const templates = all.map(({ clientTemplateId }) => clientTemplateId).filter(isChosen);
      noteEntered(['batch', businessMode], { templates });
      choose(templates);
    },
    choose,
  };
}
