import { execFileSync } from 'node:child_process';

/** Makes a video of one second. `options` are FFmpeg's, such as a second input. */
export function writeClip(
  path: string,
  size = '64x48',
  rate: number | string = 10,
  options: string[] = [],
): void {
  const source = `testsrc=size=${size}:rate=${rate}:duration=1`;
  // Without pipes, at which Node.js for Windows can hang under Wine.
  execFileSync(
    'ffmpeg',
    ['-v', 'error', '-f', 'lavfi', '-i', source, ...options, '-pix_fmt', 'yuv420p', path],
    {
      stdio: ['ignore', 'inherit', 'inherit'],
    },
  );
}
