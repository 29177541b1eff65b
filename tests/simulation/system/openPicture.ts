/** Every simulated picture has a usual size. */
const [width, height] = [1_024, 1_024];

/** Replaces the host's decoder, for which simulated time wouldn't wait. */
export const openPicture = () => ({ metadata: async () => ({ width, height }) });

/** Replaces a page's decoder. Nothing can be drawn, so only the host can cut a collage. */
export class PageImage {
  readonly naturalWidth = width;
  readonly naturalHeight = height;
  async decode(): Promise<void> {}
}
