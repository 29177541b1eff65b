import { initialOutputDir } from '../../api/outputFolders';
import { selectFolder } from '../../api/selectFolder';
import { currentAccountScope, isCurrentAccountScope, taskAccountScope } from '../../base/accountScope';
import { type Message, noMessage } from '../../ui/Tone';
import { recordSaveInJournal } from '../generation-v2/recordSaveInJournal';
import { awaitsSettlement } from '../legacy/needsLegacyRecovery';
import type { GenerationTask } from '../records/GenerationTask';
import { storedTask } from '../records/generationTaskStore';
import { isAt } from '../records/requestStage';
import { claimTaskSave } from '../records/taskClaims';
import { needsOtherFolder, SAVED_AGAIN, saveOutcomeMessage } from '../saving/saveResults';
import { saveTaskResults } from '../saving/saveTaskResults';
import type { SaveTarget } from './cardActions';

export interface CardSave {
  task: GenerationTask;
  images: readonly string[];
  target: SaveTarget;
  /** Some of the pictures were not generated; saving the others doesn't change that. */
  isPartial: boolean;
  /** Of the files; `resave_<id>` without one. */
  baseName?: string;
  /** For pages that keep a record of their own of what is saved. */
  onResave?: (task: GenerationTask, folder: string) => unknown;
}

/** Saves all pictures of a task at the user's request. Returns the message to show, or nothing when cancelled. */
export async function saveCardResults(save: CardSave): Promise<Message> {
  const { task, images, onResave } = save;
  const scope = currentAccountScope();
  if (images.length === 0 || taskAccountScope(task) !== scope.accountScope) return noMessage;
  // A save already in progress updates the card itself. Pages with their own re-save check this themselves.
  const release = onResave ? () => {} : claimTaskSave(scope.accountScope, task);
  if (!release) return noMessage;
  try {
    const own = task.outputDir || initialOutputDir(task.page ?? '', task.businessMode);
    const folder = await chooseFolder(own, save.target);
    if (!isCurrentAccountScope(scope)) return noMessage;
    if (typeof folder !== 'string') return { text: folder.refusal, tone: 'warning' };
    if (!onResave) return await saveInto(folder, save);
    await onResave(task, folder);
    return noMessage;
  } finally {
    release();
  }
}

/** For a press on one card: when the task's folder takes no files, the user can name another. */
export async function saveCard(save: CardSave): Promise<Message> {
  const said = await saveCardResults(save);
  if (save.target !== 'own folder' || !needsOtherFolder(said)) return said;
  const again = await saveCardResults({ ...save, target: 'any folder' });
  return again.text ? again : said;
}

async function chooseFolder(own: string, target: SaveTarget): Promise<string | { refusal: string }> {
  if (target === 'own folder') return own;
  if (!globalThis.orvanta) {
    return target === 'any folder' ? own : { refusal: '当前客户端无法选择另存目录' };
  }
  const chosen = await selectFolder(own);
  if (!chosen) return { refusal: '' };
  const isOwn = folderName(chosen) === folderName(own);
  return target === 'other folder' && isOwn ? { refusal: '结果已保存在该目录，请选择其他目录另存' } : chosen;
}

/** Normalises a folder path for comparison. */
function folderName(folder: string): string {
  const name = folder
    .trim()
    .replace(/[\\/]+$/, '')
    .replaceAll('\\', '/');
  return orvanta.platform === 'win32' ? name.toLowerCase() : name;
}

async function saveInto(folder: string, { task, images, isPartial, baseName }: CardSave): Promise<Message> {
  // Read again: the record may have changed while the user chose a folder.
  const stored = storedTask(task.id) ?? task;
  const record = {
    ...stored,
    // Recovery keeps polling for a charge that the service hasn't reported yet.
    details: { ...stored.details, ...(awaitsSettlement(stored) && { legacyImageSettlement: 'pending' }) },
    // Another folder was chosen as the very one; the task's own has folders for its products.
    resultFiles: folder === stored.outputDir ? stored.resultFiles : undefined,
  };
  const outcome = await saveTaskResults(record, {}, [...images], {
    outputDir: folder,
    byUser: true,
    baseName: baseName ?? `resave_${task.id.replace(/[^\w-]/g, '_')}`,
    words: ({ complete }) => (complete && isPartial ? { status: '部分完成' } : {}),
  });
  if (!outcome) return noMessage;
  recordSaveInJournal(task.id, outcome);
  if (!outcome.complete) return { text: saveOutcomeMessage(outcome, '张图片'), tone: 'error' };
  return {
    text: isAt(stored, 'saved') ? SAVED_AGAIN : saveOutcomeMessage(outcome, '张图片'),
    tone: 'success',
  };
}
