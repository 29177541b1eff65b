import { useLayoutEffect, useRef } from 'react';
import { clamp } from '../../../contracts/values/clamp';
import { classNames } from '../../ui/classNames';
import { SECOND_US } from '../ExportPlan';
import { draggable } from './draggable';
import { dragRange, type TrimGrip, type TrimRange } from './dragRules';
import grips from './grips.module.css';
import type { Player } from './usePlayer';
import styles from './VideoTrimTimeline.module.css';

interface VideoTrimTimelineProps {
  durationUs: number;
  range: TrimRange;
  frameUrls: readonly string[];
  player: Player;
  onChange(range: TrimRange): void;
}

export const STRIP_FRAMES = 12;
const MINIMUM_DURATION_US = SECOND_US / 2;

/** A strip of frames on which the kept range and the playhead are dragged. */
export function VideoTrimTimeline({ range, frameUrls, player, onChange, ...props }: VideoTrimTimelineProps) {
  const { sourceInUs, sourceOutUs } = range;
  const { isPlaying, playheadUs, getPlaybackTimeUs } = player;
  const durationUs = Math.max(1, props.durationUs);
  const track = useRef<HTMLDivElement>(null);
  const marker = useRef<HTMLButtonElement>(null);
  const share = (timeUs: number) => `${(timeUs / durationUs) * 100}%`;
  const timeOf = (pixels: number) => Math.round((pixels / (track.current?.clientWidth || 1)) * durationUs);

  // The marker is moved without rendering, at every display frame while the video plays.
  useLayoutEffect(() => {
    let request = 0;
    function place(): void {
      const timeUs = clamp(isPlaying ? getPlaybackTimeUs() : playheadUs, sourceInUs, sourceOutUs);
      marker.current?.style.setProperty('left', `${(timeUs / durationUs) * 100}%`);
      if (isPlaying) request = requestAnimationFrame(place);
    }
    place();
    return () => cancelAnimationFrame(request);
  }, [isPlaying, playheadUs, getPlaybackTimeUs, sourceInUs, sourceOutUs, durationUs]);

  const grip = (name: TrimGrip) =>
    draggable(({ x }) => {
      const moved = dragRange(range, name, timeOf(x), { minimumDurationUs: MINIMUM_DURATION_US, durationUs });
      onChange(moved);
      player.seek(name === 'end' ? moved.sourceOutUs : moved.sourceInUs);
    }, 1);

  function seekTo(clientX: number): void {
    const left = track.current?.getBoundingClientRect().left ?? 0;
    player.seek(clamp(timeOf(clientX - left), sourceInUs, sourceOutUs));
  }

  return (
    <div className={styles.band}>
      <div ref={track} className={styles.track}>
        {frameUrls.slice(0, STRIP_FRAMES).map((url, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a still video has equal frames
          <img key={index} src={url} alt="" draggable={false} />
        ))}
        {frameUrls.length < STRIP_FRAMES && <span className={styles.waiting}>初始化</span>}
        <div className={styles.dimmed} style={{ left: 0, width: share(sourceInUs) }} />
        <div className={styles.dimmed} style={{ left: share(sourceOutUs), right: 0 }} />
        <button
          type="button"
          aria-label="移动保留区间"
          className={styles.range}
          style={{ left: share(sourceInUs), width: share(sourceOutUs - sourceInUs) }}
          {...grip('range')}
        />
        <button
          ref={marker}
          type="button"
          aria-label="调整播放位置"
          className={classNames(grips.playhead, styles.marker)}
          {...draggable((_, clientX) => seekTo(clientX), 1)}
        />
        {(['start', 'end'] as const).map((name) => (
          <button
            key={name}
            type="button"
            aria-label={name === 'start' ? '调整起点' : '调整终点'}
            className={classNames(grips.handle, styles.centred)}
            style={{ left: share(name === 'start' ? sourceInUs : sourceOutUs) }}
            {...grip(name)}
          />
        ))}
      </div>
    </div>
  );
}
