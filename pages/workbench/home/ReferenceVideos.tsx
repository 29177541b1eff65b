import { Play } from 'lucide-react';
import { useState } from 'react';
import { Dialog } from '../../ui/Dialog';
import { Picture } from '../../ui/Picture';
import { StatusLine } from '../../ui/StatusLine';
import home from './HomeDashboard.module.css';
import styles from './ReferenceVideos.module.css';

const videos = [
  { key: 'shoot', label: '服饰商拍' },
  { key: 'outfit', label: '运动套装' },
  { key: 'oral', label: '服装口播' },
  { key: 'sample-04', label: '童装展示' },
  { key: 'sample-05', label: '海岸影像' },
] as const;

type ReferenceVideo = (typeof videos)[number];

/** Public clips that show what the video pages make. */
export function ReferenceVideos() {
  const [shown, setShown] = useState<ReferenceVideo | null>(null);
  return (
    <section aria-label="视频参考">
      <header className={home.head}>
        <h2>视频参考</h2>
        <p>公开参考素材 · 非用户生成结果</p>
      </header>
      <div className={styles.row}>
        {videos.map((video) => (
          <button
            key={video.key}
            type="button"
            className={styles.video}
            aria-label={`播放参考：${video.label}`}
            onClick={() => setShown(video)}
          >
            <Picture src={`showcase/v6/${video.key}.png`} alt="" className={styles.cover}>
              <span className={styles.tag}>
                <Play aria-hidden />
                {video.label}
              </span>
            </Picture>
          </button>
        ))}
      </div>
      {shown && <VideoPreview key={shown.key} video={shown} onClose={() => setShown(null)} />}
    </section>
  );
}

function VideoPreview({ video: { key, label }, onClose }: { video: ReferenceVideo; onClose: () => void }) {
  const [failed, setFailed] = useState(false);
  return (
    <Dialog
      label="视频参考预览"
      title={`${label} · 公开参考素材`}
      closeLabel="关闭视频参考"
      width={460}
      onClose={onClose}
    >
      {failed ? (
        <StatusLine tone="error" message="参考视频暂时无法播放，请关闭后重试。" />
      ) : (
        // biome-ignore lint/a11y/useMediaCaption: the clips have no sound
        <video
          className={styles.player}
          src={`showcase/v6/${key}.mp4`}
          poster={`showcase/v6/${key}.png`}
          controls
          autoPlay
          playsInline
          onError={() => setFailed(true)}
        />
      )}
    </Dialog>
  );
}
