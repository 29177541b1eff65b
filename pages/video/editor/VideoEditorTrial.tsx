import { useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { Page } from '../../ui/Page';
import { StatusLine } from '../../ui/StatusLine';
import { SECOND_US } from '../ExportPlan';
import { readVideoDuration } from '../readVideoDuration';
import { type EditorSource, VideoEditorWorkbench } from './VideoEditorWorkbench';
import { STRIP_FRAMES } from './VideoTrimTimeline';

// Tests call the engine directly, too.
Object.assign(globalThis, { loadExportEngine: () => import('../exportEngine') });

async function readSource(sourceFile: File): Promise<EditorSource> {
  const seconds = await readVideoDuration(sourceFile);
  const sourceUrl = URL.createObjectURL(sourceFile);
  const video = Object.assign(document.createElement('video'), { src: sourceUrl });
  const canvas = document.createElement('canvas');
  const frameUrls: string[] = [];
  for (let index = 0; index < STRIP_FRAMES; index += 1) {
    video.currentTime = (seconds * (index + 0.5)) / STRIP_FRAMES;
    await new Promise((onseeked, onerror) => Object.assign(video, { onseeked, onerror }));
    canvas.width = (canvas.height * video.videoWidth) / video.videoHeight;
    canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
    frameUrls.push(canvas.toDataURL('image/jpeg'));
  }
  const size = { sourceWidth: video.videoWidth, sourceHeight: video.videoHeight };
  return { sourceFile, sourceUrl, durationUs: Math.round(seconds * SECOND_US), frameUrls, ...size };
}

/** A development page that opens the video editor on a local file. */
export function VideoEditorTrial() {
  const [source, setSource] = useState<EditorSource | null>(null);
  const [exported, setExported] = useState<{ file: File; url: string } | null>(null);
  const [error, setError] = useState('');

  if (source) {
    const show = (file: File) => {
      setExported({ file, url: URL.createObjectURL(file) });
      setSource(null);
    };
    return <VideoEditorWorkbench {...source} onClose={() => setSource(null)} onExported={show} />;
  }
  return (
    <Page>
      <input
        type="file"
        accept="video/*"
        aria-label="选择视频"
        onChange={({ currentTarget: { files } }) => {
          setError('');
          if (files?.[0])
            readSource(files[0]).then(setSource, (failure) => setError(failureMessage(failure).text));
        }}
      />
      <StatusLine message={error} tone="error" />
      {exported && (
        <a href={exported.url} download={exported.file.name}>
          已导出剪辑：{exported.file.name}（{(exported.file.size / 1_048_576).toFixed(1)} MB）
        </a>
      )}
    </Page>
  );
}
