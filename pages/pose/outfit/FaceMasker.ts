import type { StoreApi } from 'zustand/vanilla';
import type { DetectedFaces } from '../detection/faceBoxes';
import { mosaicFaces } from '../detection/mosaicFaces';
import { detectOutfitFaceBoxes } from '../detection/outfitPoseDetection';
import type { MaterialFiles } from './MaterialFiles';
import { maskedBase, type OutfitMaskedBase, type OutfitMaterial, type OutfitState } from './OutfitState';

/** Masks the base photos of a workspace one at a time while a face is chosen, and owns the masks' previews. */
export class FaceMasker {
  private readonly store: StoreApi<OutfitState>;
  private readonly files: MaterialFiles;
  private readonly previews = new Set<string>();
  private running: { photo: OutfitMaterial; abort: AbortController } | null = null;
  private unsubscribe = () => {};

  constructor(store: StoreApi<OutfitState>, files: MaterialFiles) {
    this.store = store;
    this.files = files;
  }

  start(): void {
    this.unsubscribe = this.store.subscribe((state) => {
      this.releasePreviews(Object.keys(state.masks).map((id) => maskedBase(state, id)?.previewUrl));
      this.maskNext(state);
    });
  }

  stop(): void {
    this.unsubscribe();
    this.running?.abort.abort();
    this.running = null;
    this.releasePreviews([]);
  }

  /** The masked file with a preview, which lives as long as the mask is in the state. */
  withPreview(file: File, faces: DetectedFaces): OutfitMaskedBase {
    const previewUrl = URL.createObjectURL(file);
    this.previews.add(previewUrl);
    return { ...faces, file, previewUrl };
  }

  private releasePreviews(kept: readonly (string | undefined)[]): void {
    for (const url of this.previews) {
      if (kept.includes(url)) continue;
      URL.revokeObjectURL(url);
      this.previews.delete(url);
    }
  }

  /** A photo that was removed, or masked by hand meanwhile, is no longer next: its result is discarded. */
  private maskNext({ face, models, masks }: OutfitState): void {
    const photo = face ? models.find(({ id }) => !masks[id]) : undefined;
    if (photo === this.running?.photo) return;
    this.running?.abort.abort();
    this.running = photo ? { photo, abort: new AbortController() } : null;
    if (this.running) void this.mask(this.running.photo, this.running.abort.signal);
  }

  private async mask({ id, asset }: OutfitMaterial, signal: AbortSignal): Promise<void> {
    const drawn = this.store.getState().manualBoxes[id];
    let mask: OutfitMaskedBase | 'failed' = 'failed';
    try {
      const file = await this.files.read(asset);
      const faces = drawn
        ? { boxes: [...drawn], needsReview: false }
        : await detectOutfitFaceBoxes(file, signal);
      const masked = await mosaicFaces(file, faces.boxes);
      if (!signal.aborted) mask = this.withPreview(masked, faces);
    } catch {
      // The photo's card asks the user to draw the boxes.
    }
    if (!signal.aborted) this.store.setState(({ masks }) => ({ masks: { ...masks, [id]: mask } }));
  }
}
