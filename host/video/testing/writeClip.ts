import { execFileSync } from 'node:child_process';

/** Makes a video of one second. */
export function writeClip(path: string, size = '64x48', rate: number | string = 10): void {
  const source = `testsrc=size=${size}:rate=${rate}:duration=1`;
  // Without pipes, at which Node.js for Windows can hang under Wine.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, '-pix_fmt', 'yuv420p', path], {
    stdio: ['ignore', 'inherit', 'inherit'],
  });
}
