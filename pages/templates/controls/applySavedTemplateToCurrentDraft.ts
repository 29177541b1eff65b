import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { surroundings } from '../../base/surroundings';
import { notifyDraftFieldValue, saveFormDraft } from '../../forms/formDrafts';
import { rememberTemplateSelection } from '../store/rememberTemplateSelection';
import type { SavedTemplate } from '../store/SavedTemplate';
import { templatePayloadWithFieldAliases } from '../store/templateFieldAliases';
import { applyTemplateToCurrentForm } from './workspaceFields';

/** Its detail is `{ page, businessMode }`. The form of that page reads its draft again. */
export const templateAppliedEventName = 'orvx-template-applied';

export function announceTemplateApplied(page: PageKey, businessMode: BusinessMode): void {
  surroundings.events.dispatchEvent(
    new CustomEvent(templateAppliedEventName, { detail: { page, businessMode } }),
  );
}

/** Writes a template into the page's draft and into the fields on screen. Returns the number of fields filled. */
export function applySavedTemplateToCurrentDraft(
  page: PageKey,
  businessMode: BusinessMode,
  template: SavedTemplate,
  workspace: Element | null,
): number {
  const payload = templatePayloadWithFieldAliases(page, template.payload);
  rememberTemplateSelection(template);
  saveFormDraft(page, businessMode, payload, payload);
  for (const [name, value] of Object.entries(payload))
    notifyDraftFieldValue(name, value, { page, businessMode });
  const filled = applyTemplateToCurrentForm(workspace, payload);
  announceTemplateApplied(page, businessMode);
  return filled;
}
