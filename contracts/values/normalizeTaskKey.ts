/** "Video Generation" and "video-generation" both name `video_generation`. */
export function normalizeTaskKey(value: unknown): string {
  return typeof value === 'string'
    ? value
        .trim()
        .toLowerCase()
        .replace(/[\s-]+/g, '_')
    : '';
}

/** A code that has no label of its own, made readable; Chinese texts stay as they are. */
export function readableCode(text: string): string {
  return /[a-z_]/i.test(text) ? text.replaceAll('_', ' ') : text;
}
