import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { initialOutputDir } from '../../api/outputFolders';
import { assertReadable } from '../../api/uploads/assertReadable';
import { withKnownExtension } from '../../api/uploads/uploadAssetFile';
import { uploadFiles } from '../../api/uploads/uploads';
import {
  importIntoAssetLibrary,
  type LocalAssetItem,
  loadLocalAssets,
  readLocalAssetAsFile,
  readPublicMediaAsFile,
} from '../../library/localAssets';
import {
  type AgentAssetKind,
  classifyAgentUpload,
  isHttpsText,
  uploadKindOf,
  type WireAssetRef,
} from '../conversation/agentAssets';

const MAX_FOUND_ASSETS = 8;
const MAX_TRIM_SECONDS = 300;

export interface SkillContext {
  api: ApiClient;
  session: AccountSession;
  runId: string;
  signal: AbortSignal;
  /** Throws once the step was aborted or the login has changed. */
  check(): void;
}

export async function executeLocalAgentSkill(skill: string, args: PlainRecord, context: SkillContext) {
  if (skill === 'asset_search') return searchAssets(args, context);
  if (skill === 'video_trim') return trimVideoForAgent(args, context);
  if (skill === 'outfit_prepare') return prepareOutfit(args, context);
  throw new UserRefusal('当前版本尚未接入这个本地工具');
}

/** Refuses a file that can't be used. */
async function readFoundFile(asset: LocalAssetItem, kind: AgentAssetKind): Promise<File> {
  const file = withKnownExtension(await readLocalAssetAsFile(asset));
  if (classifyAgentUpload(file) !== kind) throw new UserRefusal('素材类型与请求不一致');
  await assertReadable(file);
  return file;
}

async function searchAssets(args: PlainRecord, { api, check }: SkillContext) {
  if (!globalThis.orvanta?.listLocalAssets) throw new UserRefusal('读取本机素材需要在Orvanta客户端中运行');
  const kind = args.kind === 'video' ? 'video' : 'image';
  const asked = Math.trunc(Number(args.limit));
  const limit = asked >= 1 ? Math.min(MAX_FOUND_ASSETS, asked) : MAX_FOUND_ASSETS;
  const listed = await loadLocalAssets({ query: String(args.query ?? ''), kind, limit });
  // The library's own message names a folder, which the service needn't know.
  if (listed.error && listed.items.length === 0)
    throw new UserRefusal('资产库索引已损坏，无法确定有没有这个素材；请打开资产库查看');
  const items: WireAssetRef[] = [];
  let refusal: unknown;
  for (const asset of listed.items) {
    const file = await readFoundFile(asset, kind).catch((error) => {
      refusal ??= error;
    });
    check();
    if (!file) continue;
    const [url] = await uploadFiles(api, [file], uploadKindOf(kind));
    if (!url) throw new UserRefusal('素材上传未完成');
    items.push({ asset_id: asset.id, name: asset.name, url, kind, role: 'reference' });
  }
  check();
  if (refusal && items.length === 0) throw refusal;
  return { items };
}

function readTrimArguments(args: PlainRecord) {
  const { asset_id: sourceId, kind, url, name } = asPlainObject(args.source);
  const { start_seconds: startSeconds, end_seconds: endSeconds } = args;
  const isSpan =
    typeof startSeconds === 'number' &&
    typeof endSeconds === 'number' &&
    startSeconds >= 0 &&
    endSeconds > startSeconds &&
    endSeconds - startSeconds <= MAX_TRIM_SECONDS;
  if (!isSpan || sourceId !== args.asset_id || kind !== 'video' || !isHttpsText(url)) {
    throw new UserRefusal('裁剪素材或时间范围无效');
  }
  return { url, name: typeof name === 'string' ? name : 'source.mp4', startSeconds, endSeconds };
}

async function trimVideoForAgent(args: PlainRecord, { api, runId, signal, check }: SkillContext) {
  const { url: sourceUrl, name, ...span } = readTrimArguments(args);
  check();
  const source = await readPublicMediaAsFile({ url: sourceUrl, name, kind: 'video' });
  const { trimMp4 } = await import('../../video/exportEngine');
  check();
  const file = await trimMp4(source, { ...span, signal });
  check();
  if (file.size === 0 || file.type !== 'video/mp4') throw new UserRefusal('本地裁剪未返回有效视频');
  const imported = await importIntoAssetLibrary({
    type: 'video_reference',
    source: 'generated',
    metadata: { agentRunId: runId },
    files: [{ name: file.name, mimeType: file.type, bytes: file }],
  });
  const [saved] = imported.items;
  if (!imported.ok || !saved) throw new Error(imported.errors[0] || '裁剪结果保存失败');
  check();
  const [url] = await uploadFiles(api, [file], 'video_reference');
  check();
  if (!isHttpsText(url)) throw new UserRefusal('视频已经在本地保存，上传未完成');
  return { items: [{ asset_id: saved.id, name: saved.name, url, kind: 'video', role: 'result' }] };
}

async function prepareOutfit(args: PlainRecord, { runId, session, signal, check }: SkillContext) {
  const { prepareAgentOutfit } = await import('../../pose/outfit/prepareAgentOutfit');
  return prepareAgentOutfit(args, {
    runId,
    session,
    signal,
    check,
    outputDir: initialOutputDir('outfit_batch', 'domestic'),
    read: readPublicMediaAsFile,
    detect: async (file, detectSignal) =>
      (await import('../../pose/detection/outfitPoseDetection')).detectOutfitPoseSignature(
        file,
        detectSignal,
      ),
  });
}
