import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { type BatchForm, usesTemplates, usesVessa35 } from './BatchForm';
import type { BatchDraft } from './batchDraft';
import { keyedBatchLines } from './batchLineRequest';

/** What the seller chooses for all lines, as far as it decides what is made. */
export interface BatchSettings extends Partial<BatchDraft> {
  /** The `clientTemplateId`s of the ticked ones. */
  templates?: readonly string[];
}

/** What the page sets when Vessa 3.5 is chosen. */
export const firstMotherImage = { imageRatio: '3:4', imageResolution: '1K' };

export function batchSettings(form: BatchForm, ticked: readonly SavedTemplate[]): BatchSettings {
  const { imageModel, imageRatio, imageResolution } = form.draft;
  if (usesVessa35(form)) return { imageModel, imageRatio, imageResolution };
  if (form.kind === 'detail')
    return { imageModel, templates: ticked.map(({ clientTemplateId }) => clientTemplateId) };
  const { videoRatio, videoDuration, videoResolution, videoTaskCount, videoScripts } = form.draft;
  return { videoRatio, videoDuration, videoResolution, videoTaskCount, videoScripts };
}

export const withBatchSettings = (form: BatchForm, { templates, ...draft }: BatchSettings): BatchForm => ({
  ...form,
  draft: { ...form.draft, ...draft },
});

/** The `requestKey`s of the form's lines, had it these settings. `all` are the templates that can be ticked. */
export function keysWithSettings(
  form: BatchForm,
  settings: BatchSettings,
  all: readonly SavedTemplate[],
): string[] {
  const changed = withBatchSettings(form, settings);
  const ticked = all.filter(({ clientTemplateId }) => settings.templates?.includes(clientTemplateId));
  return keyedBatchLines(changed, usesTemplates(changed) ? ticked : []).map(({ key }) => key);
}
