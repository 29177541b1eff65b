/*
 * Makes the files of a talking picture with ffmpeg and sharp. Each file is a name and a function
 * that writes it when called, and all of them take their length from `spokenSeconds`, so sound,
 * picture and subtitles end together.
 */
import { writeFile } from 'node:fs/promises';
import sharp from 'sharp';
import type { OwedFile } from '../state/Files';
import { ffmpeg, MP4 } from '../video/ffmpeg';

const SIZES: Record<string, [number, number]> = { '9:16': [360, 640], '1:1': [360, 360], '16:9': [640, 360] };
const TONE = 'sine=frequency=220:beep_factor=2:sample_rate=22050,volume=0.4';

export const aspectRatios = Object.keys(SIZES);

/** Five characters a second, kept short so that tests stay fast. */
export const spokenSeconds = (script: string): number =>
  Math.min(10, Math.max(2, Math.ceil(script.length / 5)));

/** A tone stands for the speech. */
export const speechFile = (script: string): OwedFile => ({
  name: 'speech.mp3',
  async write(path) {
    await ffmpeg(['-f', 'lavfi', '-i', TONE, '-t', String(spokenSeconds(script)), path]);
  },
});

/** The video, its sound, its subtitles and its cover, in this order. */
export function talkingFiles(script: string, ratio: string, photo: () => Promise<string | null>): OwedFile[] {
  const seconds = spokenSeconds(script);
  // An unlisted ratio gets the 9:16 size.
  const [width, height] = SIZES[ratio] ?? [360, 640];
  const writeCover = async (path: string) => {
    await sharp((await photo()) ?? '')
      .rotate()
      .resize(width, height)
      .jpeg()
      .toFile(path);
  };
  const writeVideo = async (path: string) => {
    // The video needs its own still beside it, since `cover.jpg` is written separately and may not
    // exist yet.
    await writeCover(`${path}.jpg`);
    // A white bar, 4 pixels high, slides in along the bottom as the video plays. At 360 wide and 5
    // seconds, x goes from -360 through -180 at half time to 0.
    const graph = `color=white:s=${width}x4:r=24[bar];[0][bar]overlay=x='w*(t/${seconds}-1)':y=H-h;${TONE}`;
    await ffmpeg([
      '-loop',
      '1',
      '-i',
      `${path}.jpg`,
      '-filter_complex',
      graph,
      '-t',
      String(seconds),
      ...MP4,
      path,
    ]);
  };
  // One cue spans the whole video. Seconds run from 2 to 10, so two padded digits are enough.
  const subtitles = `1\n00:00:00,000 --> 00:00:${String(seconds).padStart(2, '0')},000\n${script}\n`;
  return [
    { name: 'video.mp4', write: writeVideo },
    speechFile(script),
    { name: 'subtitles.srt', write: (path) => writeFile(path, subtitles) },
    { name: 'cover.jpg', write: writeCover },
  ];
}
