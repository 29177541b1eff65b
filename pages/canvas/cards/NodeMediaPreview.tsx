/*
 * Shows a node's picture or video, reports its natural size and keeps trying while it can't be
 * reached. Load and error events set local state; shared hooks turn that state into reports
 * through `actions` and into timed retries. Without an address both previews show the empty card.
 * After a failure the image gives way to that card too, whereas the video element stays in place,
 * because its retry calls `load` on it.
 */
import { Play } from 'lucide-react';
import { type SyntheticEvent, useEffect, useRef, useState } from 'react';
import type { CanvasNode, CanvasSize } from '../../../contracts/canvas/CanvasDocument';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { removeIfTooLarge } from '../../ui/isTooLarge';
import { useHandler } from '../../ui/useHandler';
import { keepFromBoard } from './boardElements';
import type { CardActions } from './CanvasNodeCard';
import { durationText } from './durationText';
import styles from './NodeMediaPreview.module.css';
import { nodeKindIcon } from './nodeKindIcon';

/**
 * The first retry also comes only after this delay, since the interval starts when the failure is
 * noted.
 */
const RETRY_MS = 15_000;

interface MediaPreviewProps {
  node: CanvasNode;
  /** The preview is created anew for each address. */
  url: string;
  actions: CardActions;
}

/** Reports the media's natural size, and again when the node changes: a new version may keep its address. */
function useNaturalSize({ node, actions }: MediaPreviewProps) {
  // Null until the media has loaded. Each load stores a new object, so loading again reports the
  // size even if it is unchanged.
  const [size, setSize] = useState<CanvasSize | null>(null);
  useEffect(() => {
    if (size) actions.onMediaDimensions(node, size.width, size.height);
  }, [node, size, actions]);
  return [size, setSize] as const;
}

/** Repeats `load` for as long as the media can't be reached. */
function useRetry(isUnreachable: boolean, load: () => void) {
  // Callers create `load` on each render. As a dependency of the effect it would restart the timer
  // each time, and frequent renders could postpone the retry without end.
  const retry = useHandler(load);
  useEffect(() => {
    if (!isUnreachable) return;
    const timer = setInterval(retry, RETRY_MS);
    return () => clearInterval(timer);
  }, [isUnreachable, retry]);
}

export function NodeImagePreview(props: MediaPreviewProps) {
  const [size, setSize] = useNaturalSize(props);
  // Only `unreachable` is retried. `too large` lasts until the preview is created anew, as another
  // attempt would fetch the same picture.
  const [failure, setFailure] = useState<'unreachable' | 'too large' | null>(null);
  useRetry(failure === 'unreachable', () => {
    // The failed card has no `img` element left, so a detached image tests the address. Its
    // success clears the failure and brings the real elements back; an error changes nothing, and
    // the interval tries again.
    const image = new Image();
    image.onload = () => setFailure(null);
    image.src = props.url;
  });
  // This return must stay below the hooks, which have to run in the same order on each render.
  if (!props.url || failure) return <EmptyMediaCard {...props} />;
  const isRemoved = (image: HTMLImageElement) => removeIfTooLarge(image, () => setFailure('too large'));
  return (
    <>
      {!size && (
        <img
          className={styles.backdrop}
          src={props.url}
          alt=""
          decoding="async"
          draggable={false}
          onLoad={({ currentTarget }) => void isRemoved(currentTarget)}
        />
      )}
      <img
        className={classNames(styles.media, !size && styles.loading)}
        src={props.url}
        alt="画布节点预览"
        decoding="async"
        draggable={false}
        onLoad={({ currentTarget: image }) => {
          // Storing the size removes the backdrop and the loading style, and leads to the report.
          // A picture that was removed must not get that far.
          if (!isRemoved(image)) setSize({ width: image.naturalWidth, height: image.naturalHeight });
        }}
        onError={() => setFailure('unreachable')}
      />
    </>
  );
}

export function NodeVideoPreview(props: MediaPreviewProps) {
  const { node, url, actions } = props;
  const video = useRef<HTMLVideoElement>(null);
  const [, setSize] = useNaturalSize(props);
  const [status, setStatus] = useState<'paused' | 'playing' | 'failed'>('paused');
  useRetry(status === 'failed', () => {
    // An unknown encoding stays unknown.
    if (!video.current?.error?.message.includes('NO_SUPPORTED_STREAMS')) video.current?.load();
  });
  if (!url) return <EmptyMediaCard {...props} />;

  const onLoadedMetadata = ({ currentTarget: player }: SyntheticEvent<HTMLVideoElement>) => {
    // A retry that succeeds ends the failed state and with it the timer; a video that is playing
    // keeps its status.
    setStatus((current) => (current === 'failed' ? 'paused' : current));
    setSize({ width: player.videoWidth, height: player.videoHeight });
    // The duration can be NaN or Infinity. The size is already stored by then, and only the
    // duration report and the seek are skipped.
    if (!Number.isFinite(player.duration) || player.duration <= 0) return;
    // The seek that follows goes to 0.1 seconds in a 10-second video, but to 0.06 in one of 0.12
    // seconds, so it stays inside the video.
    actions.onVideoDuration(node, player.duration);
    // Seeking makes the player show a frame.
    player.currentTime = Math.min(0.1, player.duration / 2);
  };
  // The button keeps its press from the board, so the card has to be selected here. Focus moves to
  // the player because the button disappears once playing starts.
  const play = () => {
    actions.onSelect();
    video.current?.focus();
    // It also fails when the user pauses at once; other errors are reported through `onError`.
    video.current?.play().catch(() => {});
  };
  // The payload's value comes first. If it is missing or not positive, the one in the editor state
  // is used, so undefined and 125 give "2:05".
  const duration = durationText(node.current_payload?.duration_seconds, node.editor_state.duration_seconds);

  return (
    <>
      {/* biome-ignore lint/a11y/useMediaCaption: generated and uploaded videos have no captions */}
      <video
        ref={video}
        className={styles.media}
        src={url}
        controls
        playsInline
        preload="metadata"
        onLoadedMetadata={onLoadedMetadata}
        onPlay={() => setStatus('playing')}
        onPause={() => setStatus((current) => (current === 'failed' ? current : 'paused'))}
        onError={() => setStatus('failed')}
      />
      <div className={styles.dragArea} />
      {status === 'paused' && (
        <button
          type="button"
          className={styles.play}
          aria-label="播放视频"
          onPointerDown={keepFromBoard}
          onClick={play}
        >
          <Play aria-hidden />
        </button>
      )}
      {status === 'failed' && (
        <p role="alert" className={styles.failure}>
          视频无法播放，请检查网络或视频编码
        </p>
      )}
      {duration && <span className={styles.duration}>{duration}</span>}
    </>
  );
}

/** Also stands for a picture that can't be shown. It may be paid for, so the card doesn't ask for another. */
function EmptyMediaCard({ node, url, actions }: MediaPreviewProps) {
  // An address here means that a picture failed, as the video preview comes here only without one.
  // It selects the message shown below.
  const Icon = nodeKindIcon(node);
  const invitation = node.type === 'video' ? '上传视频，或连接上游节点' : '从左侧添加素材，或连接上游节点';
  return (
    <div className={styles.empty}>
      <Icon aria-hidden />
      {url ? '图片暂时无法显示，可点“下载产出”查看' : invitation}
      <div className={styles.sources} onPointerDown={keepFromBoard}>
        <Button size="small" onClick={actions.onReplaceLocal}>
          从本地上传
        </Button>
        <Button size="small" onClick={actions.onReplaceAsset}>
          从资产库选择
        </Button>
      </div>
    </div>
  );
}
