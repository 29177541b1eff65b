/*
 * Plays an audio or video result from a blob and shows a line of text while there is no blob to
 * play. Coming into view starts the download, `retryWhile` repeats it, and the blob's address goes
 * into `source`, from which the player is drawn. A new address, token or kind runs the cleanup and
 * begins again. A second effect pauses playback when `useShown` turns false.
 */
import { use, useEffect, useRef, useState } from 'react';
import { retryWhile } from '../../base/retryWhile';
import { useShown } from '../../base/shown';
import { MediaPlayer } from '../../ui/MediaPlayer';
import styles from '../Results.module.css';
import { downloadAuthorizedMedia, resolveMediaUrl } from './downloadAuthorizedMedia';
import { MediaContext } from './MediaContext';

const TEXTS = {
  audio: {
    label: '音频结果',
    unusable: '服务端返回的音频地址暂不可播放，请刷新任务状态。',
    loading: '音频已生成，正在加载播放器。',
    failed: '音频已生成，但本地播放器加载失败，请点击下载音频。',
  },
  video: {
    label: '视频结果',
    unusable: '服务端返回的视频地址暂不可播放，请刷新任务状态。',
    loading: '视频已生成，正在加载播放器。',
    failed: '视频已生成，但本地播放器加载失败，请点击下载合成视频。',
  },
};

/** Downloads its result when it first comes into view, again after a failure, and plays it from memory. */
export function ResultPlayer({ kind, url }: { kind: 'audio' | 'video'; url: string }) {
  const { accessToken } = use(MediaContext);
  const frame = useRef<HTMLDivElement>(null);
  const [source, setSource] = useState<{ local?: string; failed?: boolean }>({});
  const address = resolveMediaUrl(url);
  const shown = useShown();

  useEffect(() => {
    // Both variables belong to one run of the effect, so its cleanup stops that run's retries and
    // releases that run's blob.
    let local = '';
    let wanted = true;
    const observer = new IntersectionObserver(async (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      // Without this, scrolling away and back would start a second download.
      observer.disconnect();
      // Just an extension: it picks the blob's type when the reported one isn't accepted, so
      // '.mp3' gives audio/mpeg.
      const fileName = kind === 'audio' ? '.mp3' : '.mp4';
      const blob = await retryWhile(
        () => wanted,
        () => downloadAuthorizedMedia(address, accessToken, fileName),
        () => setSource({ failed: true }),
      );
      if (!blob) return;
      local = URL.createObjectURL(blob);
      setSource({ local });
    });
    if (address && frame.current) observer.observe(frame.current);
    return () => {
      wanted = false;
      observer.disconnect();
      URL.revokeObjectURL(local);
      setSource({});
    };
  }, [address, accessToken, kind]);
  useEffect(() => {
    if (!shown) frame.current?.querySelector<HTMLMediaElement>('audio, video')?.pause();
  }, [shown]);

  const texts = TEXTS[kind];
  // A missing address outranks a failed download. A player error also ends here, because
  // `setSource` replaces the whole object and so drops `local`.
  const problem = address ? source.failed && texts.failed : texts.unusable;
  return (
    <div ref={frame} className={styles[kind]}>
      {source.local ? (
        <MediaPlayer
          kind={kind}
          label={texts.label}
          src={source.local}
          onError={() => setSource({ failed: true })}
        />
      ) : (
        <p className={problem ? styles.failure : styles.meta}>{problem || texts.loading}</p>
      )}
    </div>
  );
}
