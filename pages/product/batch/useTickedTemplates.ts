import { useMemo, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { templatesForPage } from '../../templates/store/templateStore';
import { useSavedTemplates } from '../../templates/store/useSavedTemplates';
import { BATCH_TEMPLATE_CONCURRENCY } from './BatchKind';

export type TickedTemplates = ReturnType<typeof useTickedTemplates>;

const idsOf = (templates: readonly SavedTemplate[]): readonly string[] =>
  templates.map(({ clientTemplateId }) => clientTemplateId);

/**
 * The templates of detail pages, by their `clientTemplateId`s. When the list changes and none of them is ticked, the
 * first three are; but not once an order has begun, since the next press would pay for its photos again.
 */
export function useTickedTemplates(businessMode: BusinessMode, hasBegun: boolean) {
  const stored = useSavedTemplates();
  const all = useMemo(() => templatesForPage('detail', businessMode, stored), [businessMode, stored]);
  // A reread of the same list must not tick again what the user has unticked: each tick is paid for.
  const listKey = idsOf(all).join();
  const [choice, setChoice] = useState({ listKey: '', ids: idsOf([]) });
  const ticked = useMemo(
    () => all.filter(({ clientTemplateId }) => choice.ids.includes(clientTemplateId)),
    [all, choice],
  );
  const first = idsOf(all.slice(0, BATCH_TEMPLATE_CONCURRENCY));
  const choose = (ids: readonly string[]) => setChoice({ listKey, ids });
  if (choice.listKey !== listKey) choose(hasBegun || ticked.length > 0 ? idsOf(ticked) : first);
  return {
    all,
    ticked,
    ids: choice.ids,
    first,
    tick(id: string, isTicked: boolean) {
      const isChosen = (each: string) => (each === id ? isTicked : choice.ids.includes(each));
      choose(idsOf(all).filter(isChosen));
    },
    choose,
  };
}
