import { Crop, RotateCcw, Rows3, Scissors, X } from 'lucide-react';
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { Button } from '../../ui/Button';
import { StatusLine } from '../../ui/StatusLine';
import { Theme } from '../../ui/Theme';
import { type RetakeRange, secondsText, totalLengthUs } from './EditorProject';
import { type ExportSettings, exportSegments } from './exportSettings';
import { MultiTrackTimeline } from './MultiTrackTimeline';
import { projectIdOf } from './projectStore';
import { SegmentRetakeInspector } from './SegmentRetakeInspector';
import { replaceRetakeRange } from './trackEdits';
import { usePlayer } from './usePlayer';
import { useProject } from './useProject';
import { VideoCropOverlay } from './VideoCropOverlay';
import styles from './VideoEditorWorkbench.module.css';
import { VideoExportPanel } from './VideoExportPanel';
import { VideoTrimTimeline } from './VideoTrimTimeline';

export interface EditorSource {
  /** Without a local file nothing is saved or exported. */
  sourceFile?: File;
  sourceUrl?: string;
  durationUs: number;
  sourceWidth: number;
  sourceHeight: number;
  frameUrls: readonly string[];
}

interface VideoEditorWorkbenchProps extends EditorSource {
  output?: { fps: number };
  onClose?(): void;
  onExported(file: File): void;
  onRetakeGenerate?(range: RetakeRange, prompt: string): Promise<unknown>;
}

const MODES = [
  { name: 'trim', label: '裁剪', icon: Scissors },
  { name: 'crop', label: '画面', icon: Crop },
  { name: 'timeline', label: '多轨', icon: Rows3 },
  { name: 'retake', label: '重拍', icon: RotateCcw },
] as const;

const NO_RETAKE = '重拍暂未开放';

/** Trims, crops and arranges one video, and exports the result. It covers the window. */
export function VideoEditorWorkbench(props: VideoEditorWorkbenchProps) {
  return <Workbench key={`${projectIdOf(props.sourceFile)}:${props.durationUs}`} {...props} />;
}

function Workbench(props: VideoEditorWorkbenchProps) {
  const { sourceFile, sourceUrl, durationUs, onClose, onRetakeGenerate } = props;
  const source = { width: props.sourceWidth || 1080, height: props.sourceHeight || 1920 };
  const [mode, setMode] = useState<(typeof MODES)[number]['name']>('trim');
  const [edit, change] = useProject(projectIdOf(sourceFile), durationUs);
  const player = usePlayer(edit, change);
  const [percent, setPercent] = useState<number | null>(null);
  const [error, setError] = useState('');
  const running = useRef<AbortController>(null);
  const segments = exportSegments(edit, source, mode === 'timeline');
  useEffect(() => () => running.current?.abort(), []);

  async function exportVideo({ includeAudio, ...output }: ExportSettings): Promise<void> {
    if (!sourceFile) return;
    running.current = new AbortController();
    const { signal } = running.current;
    setPercent(0);
    setError('');
    try {
      const { renderExport } = await import('../exportEngine');
      const onProgress = (fraction: number) => setPercent(Math.round(fraction * 100));
      const options = {
        inputs: { source: sourceFile },
        outputPath: 'clip.mp4',
        includeAudio,
        onProgress,
        signal,
      };
      props.onExported(await renderExport({ tracks: [{ type: 'video', segments }], output }, options));
    } catch (failure) {
      setError(failureMessage(failure, '导出失败').text);
    }
    setPercent(null);
  }

  return (
    <Theme name="dark">
      <div role="dialog" aria-modal aria-label="视频剪辑" className={styles.workbench}>
        <div className={styles.header}>
          <div className={styles.modes}>
            {MODES.map(({ name, label, icon }) => {
              const reason = name === 'retake' && !onRetakeGenerate && NO_RETAKE;
              return (
                <Button
                  key={name}
                  look="quiet"
                  size="small"
                  icon={icon}
                  disabled={reason}
                  aria-pressed={mode === name}
                  onClick={() => setMode(name)}
                >
                  {reason || label}
                </Button>
              );
            })}
          </div>
          <b>{secondsText(edit.sourceOutUs - edit.sourceInUs)} s</b>
          <div className={styles.end}>
            {percent === null ? '参数见底部' : `导出中 ${percent}%`}
            {onClose && (
              <Button icon={X} onClick={onClose}>
                关闭
              </Button>
            )}
          </div>
        </div>
        <div className={styles.stage}>
          {sourceUrl ? (
            <div
              className={styles.picture}
              style={{ '--ratio': source.width / source.height } as CSSProperties}
            >
              <video src={sourceUrl} playsInline {...player.videoProps} />
              {mode === 'crop' && (
                <VideoCropOverlay rect={edit.crop} source={source} onChange={(crop) => change({ crop })} />
              )}
            </div>
          ) : (
            '没有可编辑的视频'
          )}
        </div>
        <StatusLine message={error} tone="error" className={styles.error} />
        {mode === 'retake' && onRetakeGenerate && (
          <SegmentRetakeInspector
            durationUs={durationUs}
            onGenerate={onRetakeGenerate}
            onReplace={(range) => {
              change({ tracks: replaceRetakeRange(edit.tracks, range) });
              setMode('timeline');
            }}
          />
        )}
        {mode === 'timeline' ? (
          <MultiTrackTimeline
            tracks={edit.tracks}
            playheadUs={player.playheadUs}
            durationUs={durationUs}
            onChange={(tracks) => change({ tracks })}
          />
        ) : (
          <VideoTrimTimeline
            durationUs={durationUs}
            range={edit}
            frameUrls={props.frameUrls}
            player={player}
            onChange={change}
          />
        )}
        <VideoExportPanel
          source={source}
          sourceFps={props.output?.fps ?? 30}
          durationUs={totalLengthUs(segments)}
          percent={percent}
          onExport={exportVideo}
        />
      </div>
    </Theme>
  );
}
