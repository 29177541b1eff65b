import { Scissors, X } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import { SECOND_US } from '../ExportPlan';
import { draggable } from './draggable';
import { dragRange } from './dragRules';
import {
  type EditorClip,
  type EditorTrack,
  playingLengthUs,
  secondsText,
  totalLengthUs,
} from './EditorProject';
import grips from './grips.module.css';
import styles from './MultiTrackTimeline.module.css';
import { newAudioTrack, replaceClip, splitClip } from './trackEdits';
import { useWindowKeys } from './useWindowKeys';

interface MultiTrackTimelineProps {
  tracks: EditorTrack[];
  playheadUs: number;
  /** The length of the source, beyond which no clip can be extended. */
  durationUs: number;
  onChange(tracks: EditorTrack[]): void;
}

const PIXELS_PER_SECOND = 48;
const TICK_SECONDS = 2;
const MINIMUM_CLIP_US = 100_000;

const pixelsOf = (timeUs: number) => (timeUs / SECOND_US) * PIXELS_PER_SECOND;

/** The clips of every track on a time scale, where they are selected, trimmed, split and removed. */
export function MultiTrackTimeline({ tracks, playheadUs, durationUs, onChange }: MultiTrackTimelineProps) {
  const [selectedClipId, selectClip] = useState('');
  const totalUs = Math.max(SECOND_US, ...tracks.map(({ clips }) => totalLengthUs(clips)));
  const removeSelected = () => onChange(replaceClip(tracks, selectedClipId, []));
  useWindowKeys({ delete: removeSelected, backspace: removeSelected });

  return (
    <div className={styles.band}>
      <div className={styles.head}>
        <b>{tracks.flatMap(({ clips }) => clips).length} 个片段</b>
        <Button size="small" onClick={() => onChange([...tracks, newAudioTrack()])}>
          + 音轨
        </Button>
      </div>
      <div className={styles.scroller}>
        <div className={styles.content} style={{ minWidth: Math.max(320, pixelsOf(totalUs) + 80) }}>
          <TimelineRuler totalUs={totalUs} />
          {tracks.map(({ id, type, clips }) => (
            <div key={id} className={styles.lane} data-type={type}>
              {clips.length === 0 && <p>这个轨道还没有片段</p>}
              {clips.map((clip) => (
                <Clip
                  key={clip.id}
                  clip={clip}
                  durationUs={durationUs}
                  isSelected={clip.id === selectedClipId}
                  onSelect={() => selectClip(clip.id)}
                  onReplace={(replacement) => onChange(replaceClip(tracks, clip.id, replacement))}
                />
              ))}
            </div>
          ))}
          <div
            className={classNames(grips.playhead, styles.playhead)}
            style={{ left: pixelsOf(playheadUs) }}
          />
        </div>
      </div>
    </div>
  );
}

function TimelineRuler({ totalUs }: { totalUs: number }) {
  const count = Math.floor(totalUs / SECOND_US / TICK_SECONDS) + 1;
  return (
    <div className={styles.ruler} aria-hidden>
      {Array.from({ length: count }, (_, index) => index * TICK_SECONDS).map((seconds) => (
        <span key={seconds} style={{ left: seconds * PIXELS_PER_SECOND }}>
          {seconds}s
        </span>
      ))}
    </div>
  );
}

interface ClipProps {
  clip: EditorClip;
  durationUs: number;
  isSelected: boolean;
  onSelect(): void;
  onReplace(clips: EditorClip[]): void;
}

function Clip({ clip, durationUs, isSelected, onSelect, onReplace }: ClipProps) {
  const lengthUs = playingLengthUs(clip);
  const grip = (name: 'start' | 'end') =>
    draggable(({ x }) => {
      const deltaUs = Math.round((x / PIXELS_PER_SECOND) * SECOND_US);
      const limits = { minimumDurationUs: MINIMUM_CLIP_US, durationUs };
      onReplace([{ ...clip, ...dragRange(clip, name, deltaUs, limits) }]);
    }, 2);

  return (
    <div className={styles.clip} style={{ width: Math.max(8, pixelsOf(lengthUs)) }}>
      <button
        type="button"
        className={styles.body}
        style={clip.poster ? { backgroundImage: `url(${JSON.stringify(clip.poster)})` } : undefined}
        aria-pressed={isSelected}
        onClick={onSelect}
      >
        <span className={styles.caption}>
          <span>{clip.name}</span>
          <span>{secondsText(lengthUs)}s</span>
        </span>
      </button>
      <button
        type="button"
        aria-label="裁剪左端"
        className={grips.handle}
        style={{ left: 0 }}
        {...grip('start')}
      />
      <button
        type="button"
        aria-label="裁剪右端"
        className={grips.handle}
        style={{ right: 0 }}
        {...grip('end')}
      />
      {isSelected && (
        <div className={styles.actions}>
          <Button look="quiet" size="small" icon={Scissors} onClick={() => onReplace(splitClip(clip))}>
            分割
          </Button>
          <IconButton size="small" icon={X} label="删除片段" onClick={() => onReplace([])} />
        </div>
      )}
    </div>
  );
}
