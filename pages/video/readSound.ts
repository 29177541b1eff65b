import { AudioBufferSink, type InputAudioTrack } from 'mediabunny';

export interface SoundSpan {
  /** In seconds of the source. */
  start: number;
  /** The length of the result. */
  seconds: number;
  rate: number;
}

const SAMPLE_RATE = 48_000;
/** Bounds the memory that a long span takes. */
const PIECE_SECONDS = 30;

/** The sound of a span as stereo pieces at 48 kHz, with silence where the track has none. */
export async function* readSound(track: InputAudioTrack, { start, seconds, rate }: SoundSpan) {
  for (let done = 0; done < seconds; done += PIECE_SECONDS) {
    const length = Math.min(PIECE_SECONDS, seconds - done);
    const context = new OfflineAudioContext(2, Math.ceil(length * SAMPLE_RATE), SAMPLE_RATE);
    const buffer = await decode(track, start + done * rate, length * rate);
    const player = new AudioBufferSourceNode(context, { buffer, playbackRate: rate });
    player.connect(context.destination);
    player.start();
    yield await context.startRendering();
  }
}

async function decode(track: InputAudioTrack, start: number, seconds: number): Promise<AudioBuffer | null> {
  let whole: AudioBuffer | null = null;
  for await (const { buffer, timestamp } of new AudioBufferSink(track).buffers(start, start + seconds)) {
    const { sampleRate, numberOfChannels } = buffer;
    whole ??= new AudioBuffer({ sampleRate, numberOfChannels, length: Math.ceil(seconds * sampleRate) });
    const offset = Math.round((timestamp - start) * sampleRate);
    for (let channel = 0; channel < numberOfChannels; channel += 1) {
      const samples = buffer.getChannelData(channel).subarray(Math.max(0, -offset));
      whole.copyToChannel(samples, channel, Math.max(0, offset));
    }
  }
  return whole;
}
