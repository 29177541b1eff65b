export const POSE_RESOURCE_SCHEME = 'orvx-pose';

/** The only files that the host serves from the landmark folder. */
export const POSE_RESOURCE_FILES = {
  model: 'pose_landmarker_full.task',
  loader: 'vision_wasm_module_internal.js',
  wasm: 'vision_wasm_module_internal.wasm',
} as const;

/**
 * Where a page or its worker fetches a landmark file. The browser can't fetch a custom scheme, so this is the
 * path under which the shell serves the scheme on the pages' origin.
 */
export function poseResourceUrl(file: keyof typeof POSE_RESOURCE_FILES, origin: string): string {
  const address = `${POSE_RESOURCE_SCHEME}://runtime/${POSE_RESOURCE_FILES[file]}`;
  return `${origin}/-/files/${encodeURIComponent(address)}`;
}
