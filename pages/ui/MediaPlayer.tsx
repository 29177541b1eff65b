import { Maximize, Pause, Play } from 'lucide-react';
import { type CSSProperties, type SyntheticEvent, useRef, useState } from 'react';
import { classNames } from './classNames';
import { clockText } from './clockText';
import styles from './MediaPlayer.module.css';

interface MediaPlayerProps {
  kind: 'audio' | 'video';
  src: string | undefined;
  /** Part of the accessible names of the player and its controls. */
  label: string;
  poster?: string;
  autoPlay?: boolean;
  onError?: () => void;
  className?: string;
}

/** A player with one slim control bar, for lists and cards. A full-screen video has the browser's own controls. */
export function MediaPlayer({ kind: Media, label, className, ...source }: MediaPlayerProps) {
  const media = useRef<HTMLVideoElement>(null);
  const [{ paused, time, duration }, setPlayback] = useState({ paused: true, time: 0, duration: 0 });
  const read = ({ currentTarget: { paused, currentTime, duration } }: SyntheticEvent<HTMLMediaElement>) =>
    setPlayback({ paused, time: currentTime, duration: Number.isFinite(duration) ? duration : 0 });
  const toggle = () => {
    if (!paused) return media.current?.pause();
    // The browser never tries a source again by itself.
    if (media.current?.error) media.current.load();
    // Playback errors are reported through `onError`.
    media.current?.play().catch(() => {});
  };
  const seek = (seconds: number) => {
    if (media.current) media.current.currentTime = seconds;
    setPlayback({ paused, time: seconds, duration });
  };
  const Sign = paused ? Play : Pause;

  return (
    <div className={classNames(styles[Media], className)}>
      <Media
        {...source}
        ref={media}
        aria-label={label}
        preload="metadata"
        onPlay={read}
        onPause={read}
        onEmptied={read}
        onTimeUpdate={read}
        onDurationChange={read}
      />
      <div className={styles.bar}>
        <button type="button" aria-label={`${paused ? '播放' : '暂停'}：${label}`} onClick={toggle}>
          <Sign fill="currentColor" aria-hidden />
        </button>
        <span>{clockText(paused && time === 0 ? duration : time)}</span>
        <input
          type="range"
          aria-label={`播放进度：${label}`}
          aria-valuetext={`${clockText(time)} / ${clockText(duration)}`}
          max={duration}
          step="any"
          value={time}
          style={{ '--played': `${duration && (time / duration) * 100}%` } as CSSProperties}
          onChange={(event) => seek(event.currentTarget.valueAsNumber)}
        />
        {Media === 'video' && (
          <button
            type="button"
            aria-label={`全屏：${label}`}
            onClick={() => media.current?.requestFullscreen().catch(() => {})}
          >
            <Maximize aria-hidden />
          </button>
        )}
      </div>
    </div>
  );
}
