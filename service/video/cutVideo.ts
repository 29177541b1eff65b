/*
 * Cuts, samples and joins source videos by building FFmpeg argument lists. A Cut names a source, a
 * start and a length in seconds, and the cutting and joining functions turn it into an OwedFile
 * whose `write` starts the encoding when it is called. findShots runs FFmpeg at once instead,
 * because it needs the scene changes that FFmpeg prints. Its cuts fit the other functions as they
 * are.
 */
import type { OwedFile } from '../state/Files';
import { ffmpeg, MEDIA_ONLY, MP4 } from './ffmpeg';
import type { SourceVideo } from './sourceVideo';

export interface Cut {
  source: SourceVideo;
  start: number;
  seconds: number;
}

/**
 * `-ss` and `-t` stand before `-i`, so they limit this input and not the output. That lets
 * joinVideos repeat the group once per cut.
 */
const inputOf = ({ source, start, seconds }: Cut) => [
  ...MEDIA_ONLY,
  '-ss',
  `${start}`,
  '-t',
  `${seconds}`,
  '-i',
  source.path,
];

export const cutVideo = (cut: Cut): OwedFile => ({
  name: 'video.mp4',
  write: (target) => ffmpeg([...inputOf(cut), ...MP4, target]),
});

/** The first picture that a filter makes of the cut. */
export const cutPicture = (cut: Cut, filter: string): OwedFile => ({
  name: 'frame.png',
  write: (target) => ffmpeg([...inputOf(cut), '-vf', filter, '-frames:v', '1', target]),
});

/** The video from one hard cut to the next. */
export async function findShots(source: SourceVideo): Promise<Cut[]> {
  const filter = "select='gt(scene,0.3)',metadata=print:file=-";
  const report = await ffmpeg([...MEDIA_ONLY, '-i', source.path, '-vf', filter, '-f', 'null', '-']);
  // Changes at 2 and 5 in a source of 8 seconds give cuts of 2, 3 and 3 seconds. Without a change,
  // the whole source is one cut.
  const starts = [0, ...[...report.matchAll(/pts_time:(\S+)/g)].map(([, time]) => Number(time))];
  return starts.map((start, index) => ({
    source,
    start,
    seconds: (starts[index + 1] ?? source.seconds) - start,
  }));
}

/** The cuts in order at the size of the first, each fading into the next over `transition` seconds. */
export function joinVideos(cuts: Cut[], transition: number): OwedFile {
  const size = `${cuts[0]?.source.width}:${cuts[0]?.source.height}`;
  // Joining needs inputs that are alike, so each picture gets the same size, rate and pixel
  // format. Sound is padded and then trimmed to the cut's length, and a source without sound gets
  // silence; otherwise sound and picture would drift apart from one cut to the next.
  const graph = cuts.flatMap(({ source, seconds }, index) => [
    `[${index}:v]scale=${size}:force_original_aspect_ratio=decrease,pad=${size}:-1:-1,setsar=1,fps=24,format=yuv420p[v${index}]`,
    `${source.hasSound ? `[${index}:a]apad` : 'anullsrc'},atrim=0:${seconds},aresample=44100,aformat=channel_layouts=stereo[a${index}]`,
  ]);
  let joined = ['[v0]', '[a0]'];
  let offset = 0;
  for (const [before, { seconds }] of cuts.slice(0, -1).entries()) {
    const [picture, sound] = [`${joined[0]}[v${before + 1}]`, `${joined[1]}[a${before + 1}]`];
    // xfade counts its offset from the start of what is joined so far, and each fade shortens that
    // by `transition`. Cuts of 4, 5 and 3 seconds with a transition of 1 fade at 3 and 7.
    offset += seconds - transition;
    joined = [`[jv${before}]`, `[ja${before}]`];
    graph.push(
      `${picture}${transition ? `xfade=duration=${transition}:offset=${offset}` : 'concat'}${joined[0]}`,
      `${sound}${transition ? `acrossfade=d=${transition}` : 'concat=v=0:a=1'}${joined[1]}`,
    );
  }
  const options = [
    ...cuts.flatMap(inputOf),
    '-filter_complex',
    graph.join(';'),
    ...joined.flatMap((label) => ['-map', label]),
  ];
  return { name: 'video.mp4', write: (target) => ffmpeg([...options, ...MP4, target]) };
}
