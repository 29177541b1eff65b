import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  buildHelpWriteBody,
  normalizeAnalysisImageRefs,
  normalizeAnalysisVideoRefs,
} from '../../../contracts/legacy/assetReferences';
import { stripForbiddenFields } from '../../../contracts/legacy/forbiddenFields';
import { withoutAccountFields } from '../../../contracts/legacy/withoutAccountFields';
import { recordText } from '../../../contracts/values/fieldText';
import type { PlainRecord } from '../../../contracts/values/records';
import { postMultipartFile } from '../transport/postMultipartFile';
import type { ServiceConnection } from '../transport/ServiceConnection';

const SCRIPT = '/client/video-script';
const HELP_WRITE = '/client/help-write';
const TRANSCRIPTION_TIMEOUT_MS = 120_000;

const envelopeKept = { unwrap: false } as const;

const imagesBody = ({ image_refs, ...rest }: PlainRecord): PlainRecord => ({
  ...stripForbiddenFields(withoutAccountFields(rest)),
  image_refs: normalizeAnalysisImageRefs(image_refs),
});

const assetsBody = ({ video_refs, ...rest }: PlainRecord): PlainRecord => ({
  ...imagesBody(rest),
  video_refs: normalizeAnalysisVideoRefs(video_refs),
});

const helpWriteBody = ({ assets, image_refs, video_refs, audio_refs, ...rest }: PlainRecord): PlainRecord =>
  buildHelpWriteBody(stripForbiddenFields(rest), {
    assets,
    imageRefs: image_refs,
    videoRefs: video_refs,
    audioRefs: audio_refs,
  });

/** Analysis of materials, scripts and dictation. Replies keep their envelope. */
export function videoScriptCalls(service: ServiceConnection) {
  const at = (path: string, id: string) => `${path}/${encodeURIComponent(id)}`;
  const get = (path: string) => service.get(path, envelopeKept);
  const post = (path: string, body: unknown) => service.post(path, body, envelopeKept);
  const patch = (path: string, body: unknown) => service.send('PATCH', path, body, envelopeKept);

  return {
    analyzeVideoScriptImages: (request: PlainRecord) => post(`${SCRIPT}/analyze-images`, imagesBody(request)),
    analyzeVideoScriptAssets: (request: PlainRecord) => post(`${SCRIPT}/analyze-assets`, assetsBody(request)),
    generateVideoScript: (request: PlainRecord) => post(`${SCRIPT}/generate`, assetsBody(request)),
    breakdownReferenceVideo: (body: PlainRecord) => post(`${SCRIPT}/breakdown-video`, body),
    getReferenceVideoBreakdown: (id: string) => get(at(`${SCRIPT}/breakdown-video`, id)),
    updateReferenceVideoBreakdown: (id: string, breakdown: unknown) =>
      patch(at(`${SCRIPT}/breakdown-video`, id), { breakdown }),
    getVideoCreatorSkills: () => get('/client/video-creator/skills'),

    estimateHelpWrite: (request: PlainRecord) => post(`${HELP_WRITE}/estimate`, helpWriteBody(request)),
    analyzeHelpWriteMaterials: (request: PlainRecord) =>
      post(`${HELP_WRITE}/materials/analyze`, helpWriteBody(request)),
    getHelpWriteMaterialTask: (id: string) => get(at(`${HELP_WRITE}/materials/tasks`, id)),
    updateHelpWriteAnalysis: (id: string, analysis: PlainRecord) =>
      patch(at(`${HELP_WRITE}/materials`, id), stripForbiddenFields(analysis)),
    generateHelpWriteScripts: (request: PlainRecord) =>
      post(`${HELP_WRITE}/scripts/generate`, helpWriteBody(request)),
    getHelpWriteScriptTask: (id: string) => get(at(`${HELP_WRITE}/scripts/tasks`, id)),
    saveHelpWriteDraft: (draft: PlainRecord) => post(`${HELP_WRITE}/drafts`, stripForbiddenFields(draft)),
    listHelpWriteDrafts: () => get(`${HELP_WRITE}/drafts`),
    getHelpWriteDraft: (id: string) => get(at(`${HELP_WRITE}/drafts`, id)),

    transcribeVoice: (file: Blob) => transcribeVoice(service, file),
  };
}

async function transcribeVoice(service: ServiceConnection, file: Blob): Promise<{ text: string }> {
  const upload = await postMultipartFile(
    service.apiUrl('/client/upload/file'),
    file,
    'audio',
    service.accessToken,
  );
  const fileUrl = recordText(upload, ['url', 'asset_url', 'public_url']);
  if (!fileUrl) throw new UserRefusal('语音文件上传失败，请重试');
  const reply = await service
    .post(
      '/client/voice/transcribe',
      { file_url: fileUrl },
      { ...envelopeKept, timeoutMs: TRANSCRIPTION_TIMEOUT_MS },
    )
    .catch((error: unknown) => {
      throw transcriptionFailure(error);
    });
  const text = recordText(reply, ['text']);
  if (!text) throw new UserRefusal('没有识别到语音内容，请重试');
  return { text };
}

function transcriptionFailure(error: unknown): unknown {
  if (!(error instanceof ApiRequestError)) return error;
  if ([404, 405, 501].includes(error.status))
    return new UserRefusal('服务端还没有开通语音转写，请升级服务端后再用');
  return error.status === 503 ? new UserRefusal(error.message || '语音识别暂不可用，请稍后重试') : error;
}
