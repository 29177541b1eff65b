import { fileAddress, storedFile } from '../../tasks/records/requestKey';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import {
  auxiliaryFiles,
  type BatchForm,
  batchFileKey,
  type ExactMatchBinding,
  noBinding,
  usesTemplates,
  usesVessa35,
} from './BatchForm';
import type { BatchDraft } from './batchDraft';
import { keyedBatchLines } from './batchLineRequest';

/** What the seller chooses for all lines, as far as it decides what is made. */
export interface BatchSettings extends Partial<BatchDraft> {
  /** The `clientTemplateId`s of the ticked ones. */
  templates?: readonly string[];
  /** They name the lines that were ordered with them. */
  materials?: Materials;
}

/** The scenes and models of each photo, by its `fileAddress`, or those of all of them. */
type Materials = Readonly<Record<string, ExactMatchBinding>>;
const ALL_PHOTOS = '';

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

/** What the lines are ordered with, without the content of the files, which a restart loses. */
export function orderedMaterials(form: BatchForm): Materials {
  const stored = ({ sceneFiles, modelFiles }: ExactMatchBinding): ExactMatchBinding => ({
    sceneFiles: sceneFiles.map(storedFile) as File[],
    modelFiles: modelFiles.map(storedFile) as File[],
  });
  if (form.draft.matchMode === 'normal') return { [ALL_PHOTOS]: stored(form.shared) };
  return Object.fromEntries(
    form.files.map((file, index) => [fileAddress(file), stored(auxiliaryFiles(form, file, index))]),
  );
}

/** The form with the order's materials where it has none, whichever way either of them matches. */
function withMaterials(form: BatchForm, ordered: Materials = {}): BatchForm {
  const bindings = form.files.map((file, index) => {
    const { sceneFiles, modelFiles } = auxiliaryFiles(form, file, index);
    const then = ordered[fileAddress(file)] ?? ordered[ALL_PHOTOS] ?? noBinding;
    const binding: ExactMatchBinding = {
      sceneFiles: sceneFiles.length > 0 ? sceneFiles : then.sceneFiles,
      modelFiles: modelFiles.length > 0 ? modelFiles : then.modelFiles,
    };
    return [batchFileKey(file, index), binding];
  });
  return { ...form, draft: { ...form.draft, matchMode: 'exact' }, bindings: Object.fromEntries(bindings) };
}

const countMaterials = (form: BatchForm): number =>
  form.files.flatMap((file, index) => Object.values(auxiliaryFiles(form, file, index)).flat()).length;

/** The order had scenes or models, and the form has none. */
export const lacksMaterials = (form: BatchForm, { materials }: BatchSettings): boolean =>
  countMaterials(withMaterials(form, materials)) > countMaterials(form);

/** The `requestKey`s of the form's lines, had it these settings. `all` are the templates that can be ticked. */
export function keysWithSettings(
  form: BatchForm,
  { templates, materials, ...draft }: BatchSettings,
  all: readonly SavedTemplate[],
): string[] {
  // The kinds share a page, and so the list of its orders.
  if ((form.kind === 'detail') !== Boolean(templates)) return [];
  const complete = withMaterials(form, materials);
  const changed = { ...complete, draft: { ...complete.draft, ...draft } };
  const ticked = all.filter(({ clientTemplateId }) => templates?.includes(clientTemplateId));
  return keyedBatchLines(changed, usesTemplates(changed) ? ticked : []).map(({ key }) => key);
}
