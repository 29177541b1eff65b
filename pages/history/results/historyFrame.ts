import { ratioNumber } from '../../../contracts/values/collage';
import { recordText } from '../../../contracts/values/fieldText';
import { askedRatio } from '../../tasks/cards/askedRatio';
import { frameRatio } from '../../ui/frameRatio';
import { isAudioFile, isPictureFile, isVideoFile } from '../mediaAddress';
import type { HistoryEntry } from './HistoryEntry';

export function mediaKind({ record, task }: HistoryEntry, address: string): 'audio' | 'video' | 'image' {
  if (isAudioFile(address)) return 'audio';
  // Some work on videos makes pictures.
  if (isPictureFile(address)) return 'image';
  const isVideoTask = task?.page === 'video' || task?.regenerateRequest?.payload.workspace === 'video';
  return isVideoTask || record?.media_type === 'video' || isVideoFile(address) ? 'video' : 'image';
}

/** Columns and rows for the pictures of one request. */
export function gridOf(count: number): [columns: number, rows: number] {
  const columns = Math.ceil(Math.sqrt(count));
  return [columns, Math.ceil(count / columns)];
}

/** Width to height of a card's frame, from that of its pictures. */
export function historyFrame({ images }: HistoryEntry, pictureRatio: number): number {
  const [columns, rows] = gridOf(images.length);
  return (pictureRatio * columns) / rows;
}

/** The same, where it is known before the pictures have loaded. */
export function knownHistoryFrame(entry: HistoryEntry): number | undefined {
  const { task, images } = entry;
  const [first] = images;
  if (!first) return 1;
  const kind = mediaKind(entry, first);
  if (kind === 'audio') return 2.5;
  if (kind === 'video')
    return frameRatio(ratioNumber(recordText(task?.regenerateRequest?.payload, ['aspect_ratio'])));
  const asked = task && askedRatio(task);
  return asked && frameRatio(historyFrame(entry, asked));
}
