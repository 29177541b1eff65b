import { storedFile } from '../../tasks/records/requestKey';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { type BatchForm, type ExactMatchBinding, noBinding, usesTemplates, usesVessa35 } from './BatchForm';
import type { BatchDraft } from './batchDraft';
import { keyedBatchLines } from './batchLineRequest';

/** What the seller chooses for all lines, as far as it decides what is made. */
export interface BatchSettings extends Partial<BatchDraft> {
  /** The `clientTemplateId`s of the ticked ones. */
  templates?: readonly string[];
  /** The `sharedMaterials` that name the lines ordered with them. */
  shared?: ExactMatchBinding;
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

/** What normal matching adds to every line, without the content of the files, which a restart loses. */
export function sharedMaterials({ draft, shared }: BatchForm): ExactMatchBinding {
  const { sceneFiles, modelFiles } = draft.matchMode === 'normal' ? shared : noBinding;
  const stored = (files: readonly File[]) => files.map(storedFile) as File[];
  return { sceneFiles: stored(sceneFiles), modelFiles: stored(modelFiles) };
}

/** The form's own materials, and those of the order where it has none. */
const withMaterials = ({ shared }: BatchForm, ordered = noBinding): ExactMatchBinding => ({
  sceneFiles: shared.sceneFiles.length > 0 ? shared.sceneFiles : ordered.sceneFiles,
  modelFiles: shared.modelFiles.length > 0 ? shared.modelFiles : ordered.modelFiles,
});

const countOf = ({ sceneFiles, modelFiles }: ExactMatchBinding) => sceneFiles.length + modelFiles.length;

/** The order had scenes or models, and the form has none. */
export const lacksMaterials = (form: BatchForm, { shared }: BatchSettings): boolean =>
  form.draft.matchMode === 'normal' && countOf(withMaterials(form, shared)) > countOf(form.shared);

/** The `requestKey`s of the form's lines, had it these settings. `all` are the templates that can be ticked. */
export function keysWithSettings(
  form: BatchForm,
  { templates, shared, ...draft }: BatchSettings,
  all: readonly SavedTemplate[],
): string[] {
  // The kinds share a page, and so the list of its orders.
  if ((form.kind === 'detail') !== Boolean(templates)) return [];
  const changed = { ...form, draft: { ...form.draft, ...draft }, shared: withMaterials(form, shared) };
  const ticked = all.filter(({ clientTemplateId }) => templates?.includes(clientTemplateId));
  return keyedBatchLines(changed, usesTemplates(changed) ? ticked : []).map(({ key }) => key);
}
