import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { BatchKind } from './BatchKind';
import { type BatchDraft, readBatchDraft } from './batchDraft';

export interface ExactMatchBinding {
  sceneFiles: readonly File[];
  modelFiles: readonly File[];
}

export const noBinding: ExactMatchBinding = { sceneFiles: [], modelFiles: [] };

export interface BatchForm {
  businessMode: BusinessMode;
  kind: BatchKind;
  draft: BatchDraft;
  /** Product photos, or the reference images of videos. */
  files: readonly File[];
  /** Used for every product in normal matching. */
  shared: ExactMatchBinding;
  /** By `batchFileKey`; used in exact matching. */
  bindings: Readonly<Record<string, ExactMatchBinding>>;
}

export const newBatchForm = (businessMode: BusinessMode, kind: BatchKind): BatchForm => ({
  businessMode,
  kind,
  draft: readBatchDraft(businessMode, kind),
  files: [],
  shared: noBinding,
  bindings: {},
});

export const batchFileKey = ({ name, size, lastModified }: File, index: number): string =>
  `${index}:${name}:${size}:${lastModified}`;

/** A binding survives only when the same file is chosen at the same position. */
export function withFiles(form: BatchForm, files: readonly File[]): BatchForm {
  const bindings = files.map(batchFileKey).map((key) => [key, form.bindings[key] ?? noBinding]);
  return { ...form, files, bindings: Object.fromEntries(bindings) };
}

/** The files after it move up, each with its binding. */
export function withoutFile(form: BatchForm, file: File): BatchForm {
  const kept = form.files.flatMap((each, place) =>
    each === file ? [] : [{ each, binding: form.bindings[batchFileKey(each, place)] ?? noBinding }],
  );
  return {
    ...form,
    files: kept.map(({ each }) => each),
    bindings: Object.fromEntries(
      kept.map(({ each, binding }, place) => [batchFileKey(each, place), binding]),
    ),
  };
}

export const auxiliaryFiles = (form: BatchForm, file: File, index: number): ExactMatchBinding =>
  form.draft.matchMode === 'exact' ? (form.bindings[batchFileKey(file, index)] ?? noBinding) : form.shared;

/** Videos are made of their scripts, and Vessa 3.5 has a prompt of its own. */
export const usesTemplates = (form: BatchForm): boolean => form.kind === 'detail' && !usesVessa35(form);

export const usesVessa35 = ({ kind, draft }: Pick<BatchForm, 'kind' | 'draft'>): boolean =>
  kind === 'detail' && draft.imageModel === 'image_gpt_2_5';
