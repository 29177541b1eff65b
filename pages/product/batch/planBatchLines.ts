import { fileBaseName, safeFolderName } from '../../../contracts/values/safeFilePart';
import { twoDigits } from '../../../contracts/values/twoDigits';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { auxiliaryFiles, type BatchForm, type ExactMatchBinding, noBinding } from './BatchForm';
import type { BatchDraft } from './batchDraft';

/** One planned request. Its number is its position in the plan, from 0. */
export interface BatchLine extends ExactMatchBinding {
  name: string;
  script: string;
  file: File;
  template?: SavedTemplate;
  ruleText: string;
  /** For its files, within the template's folder. */
  folder: string;
}

export const scriptSlots = ({ videoTaskCount, videoScripts }: BatchDraft) =>
  Array.from({ length: videoTaskCount }, (_, index) => ({
    name: `视频任务 ${twoDigits(index + 1)}`,
    text: videoScripts[index] ?? '',
  }));

/** The scripts with their lines: filled ones take the reference images in rotation, an empty one shows the next. */
export function scriptPlan({ draft, files }: BatchForm) {
  let filled = 0;
  return scriptSlots(draft).map(({ name, text }) => {
    const file = files[filled % files.length];
    const script = text.trim();
    if (script) filled += 1;
    const line: BatchLine | undefined = file && {
      ...noBinding,
      name,
      script,
      file,
      folder: name,
      ruleText: '视频脚本文案',
    };
    return { name, text, line };
  });
}

/**
 * Named after the photos. Equal names get the photo's number in front, where it stays when a long path is cut. Names may
 * also be equal because of their length, or on systems that ignore capitals.
 */
function photoFolders(files: readonly File[]): string[] {
  const names = files.map(({ name }) => safeFolderName(fileBaseName(name)));
  const compared = names.map((name) => name.toLowerCase());
  return names.map((name, place) => {
    const isShared = compared.some((other, at) => at !== place && other === compared[place]);
    return isShared ? `${twoDigits(place + 1)}_${name}` : name;
  });
}

/** Detail: every photo under every template. Video: every filled script. */
export function planBatchLines(form: BatchForm, templates: readonly SavedTemplate[]): BatchLine[] {
  const { files } = form;
  if (form.kind === 'video') return scriptPlan(form).flatMap(({ line }) => (line?.script ? [line] : []));
  const folders = photoFolders(files);
  return files.flatMap((file, index) =>
    (templates.length > 0 ? templates : [undefined]).map((template) => ({
      ...auxiliaryFiles(form, file, index),
      name: file.name || `商品 ${twoDigits(index + 1)}`,
      script: '',
      file,
      folder: folders[index] ?? '',
      template,
      ruleText: template?.name ?? '内置规则',
    })),
  );
}
