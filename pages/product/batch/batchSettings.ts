import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { type BatchForm, usesTemplates, usesVessa35 } from './BatchForm';
import type { BatchDraft } from './batchDraft';
import { keyedBatchLines } from './batchLineRequest';

/** What the seller chooses for all lines, as far as it decides what is made. */
export interface BatchSettings extends Partial<BatchDraft> {
  /** The `clientTemplateId`s of the ticked ones. */
  templates?: readonly string[];
}

/** What the page sets when an image model is chosen. Only Vessa 3.5 uses it. */
export const firstMotherImage = { imageRatio: '3:4', imageResolution: '1K' };

/**
 * Names only the fields that don't count, so that a new one does: left out by mistake, it would make finished lines look
 * new after a restart.
 */
export function batchSettings(
  form: Pick<BatchForm, 'kind' | 'draft'>,
  templates: readonly string[],
): BatchSettings {
  // The way of matching belongs to the photos.
  const { outputDir, detailCount, matchMode, ...settings } = form.draft;
  if (form.kind === 'video') {
    const { imageModel, imageRatio, imageResolution, ...ofVideos } = settings;
    return ofVideos;
  }
  const { videoModel, videoRatio, videoDuration, videoResolution, videoTaskCount, videoScripts, ...ofPages } =
    settings;
  return { ...ofPages, ...(!usesVessa35(form) && firstMotherImage), templates };
}

/** The `requestKey`s of the form's lines, had it these settings. `all` are the templates that can be ticked. */
export function keysWithSettings(
  form: BatchForm,
  { templates, ...draft }: BatchSettings,
  all: readonly SavedTemplate[],
): string[] {
  // The kinds share a page, and so the list of its orders.
  if ((form.kind === 'detail') !== Boolean(templates)) return [];
  const changed = { ...form, draft: { ...form.draft, ...draft } };
  const ticked = all.filter(({ clientTemplateId }) => templates?.includes(clientTemplateId));
  return keyedBatchLines(changed, usesTemplates(changed) ? ticked : []).map(({ key }) => key);
}
