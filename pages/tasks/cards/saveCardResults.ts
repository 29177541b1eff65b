import { initialOutputDir } from '../../api/outputFolders';
import { currentAccountScope, isCurrentAccountScope, taskAccountScope } from '../../base/accountScope';
import { type Message, noMessage } from '../../ui/Tone';
import { recordSaveInJournal } from '../generation-v2/recordSaveInJournal';
import { awaitsSettlement } from '../legacy/needsLegacyRecovery';
import type { GenerationTask } from '../records/GenerationTask';
import { storedTask } from '../records/generationTaskStore';
import { claimTaskSave } from '../records/taskClaims';
import { saveOutcomeMessage } from '../saving/saveResults';
import { saveTaskResults } from '../saving/saveTaskResults';
import type { SaveTarget } from './cardActions';

export interface CardSave {
  task: GenerationTask;
  images: readonly string[];
  target: SaveTarget;
  /** Some of the pictures never came, and saving those that did doesn't change that. */
  isPartial: boolean;
  /** Of the files; `resave_<id>` without one. */
  baseName?: string;
  /** For pages that keep a record of their own of what is saved. */
  onResave?: (task: GenerationTask, folder: string) => unknown;
}

/** Saves all pictures of a task because its user asks for it. Gives what to tell him: nothing when he has stopped it. */
export async function saveCardResults(save: CardSave): Promise<Message> {
  const { task, images, onResave } = save;
  const scope = currentAccountScope();
  if (images.length === 0 || taskAccountScope(task) !== scope.accountScope) return noMessage;
  // Whoever is saving it already brings the card its news like any other change. Pages see to this themselves.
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

async function chooseFolder(own: string, target: SaveTarget): Promise<string | { refusal: string }> {
  if (target === 'own folder') return own;
  if (!globalThis.orvanta) {
    return target === 'any folder' ? own : { refusal: '当前客户端无法选择另存目录' };
  }
  const chosen = await orvanta.selectDirectory(own);
  if (!chosen) return { refusal: '' };
  const isOwn = folderName(chosen) === folderName(own);
  return target === 'other folder' && isOwn ? { refusal: '结果已保存在该目录，请选择其他目录另存' } : chosen;
}

/** One name for the ways to write a folder. */
function folderName(folder: string): string {
  const name = folder
    .trim()
    .replace(/[\\/]+$/, '')
    .replaceAll('\\', '/');
  return orvanta.platform === 'win32' ? name.toLowerCase() : name;
}

async function saveInto(folder: string, { task, images, isPartial, baseName }: CardSave): Promise<Message> {
  // As it stands now: the service may have told more while the user chose a folder.
  const stored = storedTask(task.id) ?? task;
  const record = {
    ...stored,
    outputDir: folder,
    // The recovery goes on asking for a charge that the service hasn't told yet.
    details: { ...stored.details, ...(awaitsSettlement(stored) && { legacyImageSettlement: 'pending' }) },
    resultFiles: { baseName: baseName ?? `resave_${task.id.replace(/[^\w-]/g, '_')}` },
  };
  const outcome = await saveTaskResults(record, {}, [...images], {
    byUser: true,
    byPage: true,
    words: ({ complete }) => (complete && isPartial ? { status: '部分完成' } : {}),
  });
  if (!outcome) return noMessage;
  recordSaveInJournal(task.id, outcome);
  return { text: saveOutcomeMessage(outcome, '张图片'), tone: outcome.complete ? 'success' : 'error' };
}
