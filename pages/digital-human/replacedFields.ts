import { isSameJson } from '../../contracts/values/records';
import type { StudioForm } from './studioForm';

type Fields = Partial<StudioForm>;

/** What a new script or a history record has replaced in the form, and what it has put there. */
export interface ReplacedFields {
  readonly before: Fields;
  readonly after: Fields;
}

const presentFields = (form: StudioForm, fields: Fields): Fields =>
  Object.fromEntries(Object.entries(form).filter(([name]) => name in fields));

const isSameField = (name: string, one: Fields, other: Fields): boolean =>
  isSameJson(one[name as keyof Fields], other[name as keyof Fields]);

/** `changes` are filled in. What an earlier such step has replaced is kept, unless the user has changed it since. */
export function replacing(form: StudioForm, changes: Fields, last?: ReplacedFields): ReplacedFields {
  const { before = {}, after = {} } = last ?? {};
  const earlier = Object.entries(before).filter(([name]) => name in after && isSameField(name, form, after));
  return {
    before: { ...presentFields(form, changes), ...Object.fromEntries(earlier) },
    after: { ...after, ...changes },
  };
}

/** The form takes back what was replaced. What the user has written since can be brought back in turn. */
export function takingBack(form: StudioForm, { before, after }: ReplacedFields): ReplacedFields | undefined {
  const isChanged = ['script', 'photo'].some((name) => name in before && !isSameField(name, form, after));
  return isChanged ? { before: presentFields(form, before), after: {} } : undefined;
}

/** Whether a text or photo of the user would come back. */
export const isMissed = (form: StudioForm, { before }: ReplacedFields): boolean =>
  Boolean(before.script?.trim() || before.photo?.url) &&
  Object.keys(before).some((name) => !isSameField(name, form, before));
