import { choosesFormat } from '../../../contracts/ecommerce-set/setModels';
import { imageSetModeLabel } from '../../../contracts/ecommerce-set/setModes';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import { isoNow } from '../../base/isoNow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isAt } from '../../tasks/records/requestStage';
import { childrenOf, imageNumberOf, SET_PAGE, setIdOf } from '../records/setRecords';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetOrderPlan } from '../state/setDraft';

/** The sets whose missing images the press asks for; none when it asks for all of them, and has prepared none before. */
function startedSetIds(
  { setId, pictures, asked }: SetOrderPlan,
  records: readonly GenerationTask[],
): string[] {
  if (setId) return [setId];
  const isPrepared = pictures.some(({ task }) => task && isAt(task, 'waiting'));
  if (asked.length === pictures.length && !isPrepared) return [];
  return pictures
    .map(({ task }, place) => (task && imageNumberOf(task) === place + 1 ? setIdOf(task, records) : ''))
    .filter(Boolean);
}

const MAX_PRODUCT_NAME = 20;

/** Begins the name of the set's folder, so it mustn't change while images are added to the set. */
function productDetail(designer: SetDesigner, started: GenerationTask | undefined): { 商品?: string } {
  const photo = designer.state.references.find(({ role }) => role === 'product');
  const name = photo && [...fileBaseName(photo.fileName)].slice(0, MAX_PRODUCT_NAME).join('').trim();
  const product = started ? started.details?.商品 : name;
  return product ? { 商品: product } : {};
}

/** The fields that a set's records have on both routes. Each route adds its status and its request. */
export function buildSetRecords(
  designer: SetDesigner,
  plan: SetOrderPlan,
  newId: string,
  modelLabel: string,
) {
  const { mode, count, model, ratio, resolution, format, outputDir, analysisId } = designer.state;
  const startedIds = startedSetIds(plan, designer.state.records);
  const started = designer.state.records.find(({ id }) => startedIds.includes(id));
  // A set that was deleted comes back with its images.
  const setId = started?.id ?? startedIds[0] ?? newId;
  // A smaller count leaves out images that the set already has.
  const known = childrenOf(setId, designer.state.records).map(imageNumberOf);
  const total = Math.max(plan.setId ? 1 : count, Number(started?.outputCount) || 0, ...known);
  const now = isoNow();
  const modeLabel = imageSetModeLabel(mode);
  const details = {
    ...productDetail(designer, started),
    模式: modeLabel,
    模型: modelLabel,
    比例: ratio,
    分辨率: resolution,
    ...(choosesFormat(model) && { 格式: format }),
  };
  const family = {
    generationBatchId: setId,
    page: SET_PAGE,
    workspace: workspaceLabel('商品套图'),
    ownerKey: designer.ownerKey,
    storageAccountScope: designer.scope.accountScope,
    businessMode: designer.businessMode,
    operator: designer.session.actor_user_name || '当前账号',
    outputDir,
    createdAt: now,
    updatedAt: now,
  } as const;
  const size = { title: `${modeLabel} · ${total} 张`, outputCount: String(total) };
  const parent: GenerationTask = started
    ? { ...started, ...size }
    : {
        ...family,
        ...size,
        id: setId,
        details: { ...details, ...(analysisId ? { '分析 ID': analysisId } : { 提示词来源: '手动输入' }) },
      };
  const childOf = (item: EcommerceSetItem, pictureKey: string) =>
    ({
      ...family,
      id: `${newId}-${item.index}`,
      title: `${modeLabel} · 第 ${item.index}/${total} 张`,
      outputCount: '1',
      resultIndex: 0,
      generationSubmissionState: 'unconfirmed',
      details: { ...details, 比例: item.ratio, 结果序号: `${item.index}/${total}`, pictureKey },
    }) as const;
  return { parent, childOf, isNew: !started };
}
