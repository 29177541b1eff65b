import { useRef, useState } from 'react';
import { clamp } from '../../../contracts/values/clamp';
import { useHandler } from '../../ui/useHandler';
import { SECOND_US } from '../ExportPlan';
import type { TrimRange } from './dragRules';
import { useWindowKeys } from './useWindowKeys';

const FRAME_US = SECOND_US / 30;

/** Plays the kept range, and binds the keys that play, step and set its ends. */
export function usePlayer(
  { sourceInUs, sourceOutUs }: TrimRange,
  setRange: (range: Partial<TrimRange>) => void,
) {
  const video = useRef<HTMLVideoElement>(null);
  const [playheadUs, setPlayhead] = useState(0);
  const [isPlaying, setPlaying] = useState(false);
  const getPlaybackTimeUs = useHandler(() =>
    video.current ? Math.round(video.current.currentTime * SECOND_US) : playheadUs,
  );

  function seek(timeUs: number): void {
    setPlayhead(timeUs);
    if (video.current) video.current.currentTime = timeUs / SECOND_US;
  }

  function toggle() {
    if (isPlaying) return video.current?.pause();
    if (playheadUs < sourceInUs || playheadUs > sourceOutUs - FRAME_US) seek(sourceInUs);
    video.current?.play().catch(() => {});
  }

  function onTimeUpdate() {
    if (video.current?.paused) return;
    if (getPlaybackTimeUs() < sourceOutUs) return setPlayhead(getPlaybackTimeUs());
    video.current?.pause();
    seek(sourceOutUs);
  }

  function onPause(): void {
    setPlaying(false);
    setPlayhead(getPlaybackTimeUs());
  }

  const step = (deltaUs: number) => () => seek(clamp(playheadUs + deltaUs, sourceInUs, sourceOutUs));
  useWindowKeys({
    ' ': toggle,
    arrowleft: step(-FRAME_US),
    arrowright: step(FRAME_US),
    i: () => setRange({ sourceInUs: Math.max(0, Math.min(playheadUs, sourceOutUs - FRAME_US)) }),
    o: () => setRange({ sourceOutUs: Math.max(playheadUs, sourceInUs + FRAME_US) }),
  });

  return {
    playheadUs,
    isPlaying,
    seek,
    getPlaybackTimeUs,
    videoProps: { ref: video, onClick: toggle, onPlay: () => setPlaying(true), onPause, onTimeUpdate },
  };
}

export type Player = ReturnType<typeof usePlayer>;
