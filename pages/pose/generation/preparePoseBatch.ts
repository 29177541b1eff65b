/*
 * Checks whether a pose draft can be generated, then turns it into task records. For every picture
 * a pose is chosen; the images needed are gathered under string keys, uploaded together, and their
 * receipts put back into the order of the reference layout. Pictures that share a garment or a
 * pose share its key, so the image is listed for upload once. The readiness check isn't part of
 * the preparation and has to run before it.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { outputFolderRefusal } from '../../api/outputFolders';
import { isWithin } from '../../base/isWithin';
import { surroundings } from '../../base/surroundings';
import type { Missing } from '../../forms/useMissingField';
import type { LocalAssetItem } from '../../library/localAssets';
import type { BatchOrder } from '../batchPictures';
import { assignPoses, indexPoses, poseKey } from './assignPoses';
import { buildPoseGenerationTask } from './buildPoseGenerationTask';
import { drawPoseRound, poseImporter } from './drawPoseRound';
import {
  drawsPoses,
  extraAssetId,
  layoutOf,
  MAX_POSE_REFERENCES,
  type PoseGenerationDraft,
  totalOf,
} from './poseGenerationDraft';
import type { RoundPlace } from './poseRound';
import type { ReferenceUploadItem, ReferenceUploads } from './ReferenceUploads';

export type AssetsById = ReadonlyMap<string, LocalAssetItem>;

const NO_GARMENTS = '请添加服装图片，并为至少一套服装填写生成数量';
const PROGRESS_INTERVAL_MS = 150;

/**
 * What one run needs. isWanted answers whether the run still matters and goes to the draw and the
 * pose imports; assertWanted is its throwing counterpart, handed to the uploads.
 */
interface PoseBatch {
  api: ApiClient;
  session: AccountSession;
  uploads: ReferenceUploads;
  round: RoundPlace;
  draft: PoseGenerationDraft;
  assets: AssetsById;
  outputDir: string;
  batchId: string;
  pictures: BatchOrder['pictures'];
  isWanted(): boolean;
  assertWanted(): void;
  say(progress: string): void;
}

/** What the form still needs. */
export function missingForPoses(draft: PoseGenerationDraft, assets: AssetsById): Missing | undefined {
  // Only the first problem found is returned, so the order of the checks is the order in which the
  // user is led through the form.
  const layout = layoutOf(draft);
  // Looks just at extra slots; the model, garment and pose slots have no asset id in their key.
  const lost = layout.find(({ key }) => extraAssetId(key) && !assets.has(extraAssetId(key)));
  if (layout.length > MAX_POSE_REFERENCES)
    return { text: `每张成图最多使用 ${MAX_POSE_REFERENCES} 张参考图`, field: 'layout' };
  if (layout.some(({ usage }) => !usage.trim())) return { text: '请填写每张参考图的用途', field: 'layout' };
  if (lost) return { text: `「${lost.name || '参考图'}」已从资产库移除，请移除或重新添加`, field: 'layout' };
  if (draft.background && !assets.has(draft.background.assetId))
    return { text: '原背景图已移除，请更换或清除背景图后生成', field: 'background' };
  if (!draft.model) return { text: '请先上传模特图片', field: 'model' };
  if (draft.garments.length === 0) return { text: NO_GARMENTS, field: 'garment' };
  // Garments may all be set to 0. The text is the same as for no garments, but the field points to
  // the quantity.
  if (totalOf(draft) === 0) return { text: NO_GARMENTS, field: 'quantity' };
  if (totalOf(draft) > 100)
    return { text: '每批最多生成 100 张图片，请减少数量或分批生成', field: 'quantity' };
  if (draft.pool.length === 0) return { text: '请先绑定至少一个姿势参考', field: 'pose' };
  // A custom layout describes the use of each image itself, so the prompt may then stay blank.
  return draft.settings.referenceLayout || draft.settings.prompt.trim()
    ? undefined
    : { text: '请填写提示词', field: 'prompt' };
}

export function assertPoseBatchReady(
  draft: PoseGenerationDraft,
  assets: AssetsById,
  outputDir: string,
): void {
  // The folder is looked at only when the form is complete, and only with a path and the desktop
  // bridge at hand.
  const refusal =
    missingForPoses(draft, assets)?.text ||
    (outputDir.trim() && globalThis.orvanta
      ? outputFolderRefusal(outputDir)
      : '请在桌面客户端选择保存目录后生成');
  if (refusal) throw new UserRefusal(refusal);
}

/** Shows the first and the last count, and between them at most one per interval. */
function uploadProgress(say: PoseBatch['say']) {
  let shownAt = 0;
  return (done: number, total: number) => {
    // A skipped count leaves shownAt alone. After a count shown at 0 ms, one at 100 ms is skipped
    // and one at 160 ms is shown.
    if (done > 0 && done < total && isWithin(PROGRESS_INTERVAL_MS, shownAt)) return;
    shownAt = surroundings.now();
    say(done === total ? '正在提交任务…' : `正在准备素材 · ${done}/${total}`);
  };
}

/** Draws the poses, uploads the references and builds the records. The round is committed last. */
export async function preparePoseBatch(batch: PoseBatch) {
  const { api, session, round, draft, outputDir, batchId, pictures, isWanted, say } = batch;
  const { settings, pool } = draft;
  const { mode } = settings;
  if (drawsPoses(settings)) say(mode === 'random' ? '正在抽取参考图…' : '正在挑选并比对参考动作…');
  // Null stands for sequence mode with repeats allowed, where poses come straight from the pool
  // and there is no round to commit.
  const draw = drawsPoses(settings)
    ? await drawPoseRound({ ...round, api, pool, mode, count: pictures.length, isCurrent: isWanted })
    : null;
  // Picks belong to pictures by position, so place must be the index in the full list. A picture
  // whose garment is gone or that got no pose yields no output. Without a draw, asking for as many
  // poses as the picture's number and keeping the last gives its own turn: number 3 takes the
  // third.
  const outputs = pictures.flatMap(({ id, garmentId, number }, place) => {
    const garment = draft.garments.find(({ assetId }) => assetId === garmentId);
    // Without a draw, the poses follow each other in the same order for each garment.
    const pose = draw ? draw.picks[place]?.pose : assignPoses(pool, 'sequence', number).at(-1);
    return garment && pose ? { id, garment, pose, garmentOutputNumber: number } : [];
  });
  const garments = new Map(outputs.map(({ garment }) => [garment.assetId, garment]));
  const importPose = poseImporter(api, isWanted);
  // One upload per distinct pose: ten pictures in three poses need three files. A file that the
  // draw already fetched is used again, and only the others are imported.
  const mannequins = await Promise.all(
    [...indexPoses(outputs.map(({ pose }) => pose))].map(
      async ([key, pose]): Promise<ReferenceUploadItem> => {
        const source =
          draw?.picks.find((pick) => poseKey(pick.pose) === key)?.file ?? (await importPose(pose));
        return { key, kind: 'product', source };
      },
    ),
  );
  // An asset that isn't found gives no item instead of an error; the missing receipt stops the
  // batch further down.
  const material = (key: string, kind: ReferenceUploadItem['kind'], assetId = ''): ReferenceUploadItem[] => {
    const source = batch.assets.get(assetId);
    return source ? [{ key, kind, source }] : [];
  };
  // The garment and pose slots differ from picture to picture. They give no shared item here, and
  // their images are added after the loop over the keys.
  const keys = layoutOf(draft).map(({ key }) => key);
  const items = [
    ...keys.flatMap((key) =>
      material(
        key,
        'reference',
        key === 'model' || key === 'background' ? draft[key]?.assetId : extraAssetId(key),
      ),
    ),
    ...[...garments.keys()].flatMap((assetId) => material(`garment:${assetId}`, 'product', assetId)),
    ...mannequins,
  ];
  const receipts = await batch.uploads.uploadPoseGenerationReferences(
    items,
    settings.model === 'image_gpt_2_5',
    batch.assertWanted,
    uploadProgress(say),
  );
  // The index counts outputs, so it has no gaps where a picture was left out.
  const tasks = outputs.map((output, index) => {
    const own: Record<string, string> = {
      garment: `garment:${output.garment.assetId}`,
      pose: poseKey(output.pose),
    };
    // Keeps the order of the layout. For garment g1 and a pose with key p1, the slots model,
    // garment and pose look up "model", "garment:g1" and "p1".
    const references = keys.map((key) => {
      const receipt = receipts.get(own[key] ?? key);
      if (!receipt) throw new UserRefusal('本批模特、服装或姿势信息不完整');
      return receipt;
    });
    return buildPoseGenerationTask({
      ...output,
      session,
      businessMode: round.businessMode,
      batchId,
      index,
      draft,
      references,
      outputDir,
    });
  });
  // A failure in any step above leaves the draw uncommitted, so poses aren't marked as used for a
  // batch that never came about.
  await draw?.commit();
  return tasks;
}
