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
 * The templates of detail pages, by their `clientTemplateId`s. The first three are ticked until the user chooses; but not
 * once an order has begun, since the next press would pay for its photos again.
 */
export function useTickedTemplates(businessMode: BusinessMode, hasBegun: boolean) {
  const stored = useSavedTemplates();
  const all = useMemo(() => templatesForPage('detail', businessMode, stored), [businessMode, stored]);
  const listKey = idsOf(all).join();
  /** `isOwn`: each tick is paid for, so none comes back by itself once the user has chosen, if only to have none. */
  const [choice, setChoice] = useState({ listKey: '', ids: idsOf([]), isOwn: false });
  const ticked = useMemo(
    () => all.filter(({ clientTemplateId }) => choice.ids.includes(clientTemplateId)),
    [all, choice],
  );
  const first = idsOf(all.slice(0, BATCH_TEMPLATE_CONCURRENCY));
  const choose = (ids: readonly string[], isOwn = true) => setChoice({ listKey, ids, isOwn });
  if (choice.listKey !== listKey) {
    const stays = choice.isOwn || hasBegun || ticked.length > 0;
    choose(stays ? idsOf(ticked) : first, choice.isOwn);
  }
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
