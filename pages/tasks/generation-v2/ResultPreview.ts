import type { GenerationTask } from '../records/GenerationTask';
import { isStoredImageList } from '../records/isStoredImageList';
import { cacheResultImages } from '../records/resultImageCache';

export interface PreviewOptions {
  onPreview?(task: GenerationTask, images: string[]): void;
  /** Also show tasks other than the selected one. */
  allTaskPreviews?: boolean;
}

/** Chooses the pictures that the page shows: the selected task's, else those of the first task that has any. */
export class ResultPreview {
  selected: GenerationTask | null = null;
  private readonly options: () => PreviewOptions;

  constructor(options: () => PreviewOptions) {
    this.options = options;
  }

  show(task: GenerationTask, images: string[]): void {
    if (isStoredImageList(images)) cacheResultImages(task.id, images);
    const isSelected = !this.selected || this.selected.id === task.id;
    if (isSelected) this.selected = task;
    const { onPreview, allTaskPreviews } = this.options();
    // An error in the page's callback must not keep a paid picture from being saved.
    if (isSelected || allTaskPreviews) queueMicrotask(() => onPreview?.(task, images));
  }
}
