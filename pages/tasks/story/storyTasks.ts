import type { GenerationTask } from '../records/GenerationTask';

/** One sample request for each outcome. */

// The store keeps only whole addresses.
const picture = (name: string) => `${location.origin}/showcase/v6/${name}.jpg`;

const accepted: Partial<GenerationTask> = { taskId: 'image_8f2a41c7', chargedPoints: '2' };
const saved = (folder: string, ...names: string[]): Partial<GenerationTask> => ({
  ...accepted,
  status: '已完成',
  progress: 100,
  message: `已自动保存 ${names.length} 张图片`,
  outputCount: String(names.length),
  resultImages: names.map(picture),
  details: { 已保存路径: names.map((name) => `${folder}\\${name}.jpg`).join('\n') },
});

const FOLDER = 'D:\\Orvanta\\国内电商\\图片生成';

export const imageTasks: Partial<GenerationTask>[] = [
  { ...accepted, status: '生成中', progress: 62, message: '任务已受理，正在等待生成' },
  { ...accepted, status: '保存中', progress: 95, resultImages: [picture('product-lead')] },
  saved(FOLDER, 'product-a'),
  saved(FOLDER, 'leaf'),
  {
    ...accepted,
    status: '生成失败',
    message: '生成结果未通过内容安全审核，请调整素材或描述后重试',
    chargedPoints: '0',
  },
  saved(FOLDER, 'product-b', 'product-c', 'leaf', 'hero'),
  { ...saved(FOLDER, 'mug'), status: '保存失败', message: '目录没有写入权限，请重新选择目录' },
  { status: '提交中', message: '正在提交原请求', generationSubmissionState: 'unknown' },
  {
    status: '等待恢复',
    message: '提交结果尚未确认，正在查询原任务，请勿重复提交',
    generationSubmissionState: 'unknown',
  },
  saved(FOLDER, 'lamp'),
  {
    status: '待确认报价',
    message: '尚未提交，没有扣点；可以继续生成或取消',
    generationSubmissionState: 'unconfirmed',
    generationRoute: 'v2',
  },
  {
    taskId: 'imageq_9d02b8',
    chargedPoints: '2',
    status: '任务回执待核对',
    generationSubmissionState: 'support_required',
  },
  saved(FOLDER, 'stone-tumbler'),
  {
    status: '提交已停止等待',
    message: '服务端没有收到原请求，未扣点；可以重新生成',
    generationSubmissionState: 'support_required',
    details: { legacyLookupTerminal: 'outcome_unknown', legacyLookupEvidence: 'not_found' },
  },
  {
    ...saved(FOLDER, 'ring-tumbler', 'stack-tumbler', 'beach-tumbler'),
    status: '部分完成',
    outputCount: '4',
  },
  {
    taskId: 'imageq_30dd18',
    status: '生成失败',
    chargedPoints: '0',
    message: '已退款，实扣 0 点。',
    details: { legacyLastConfirmedStatus: 'timeout_refunded' },
  },
  {
    ...accepted,
    status: '待保存结果',
    message: '结果已就绪，正在等待所属工作区保存',
    resultImages: [picture('garment-oat')],
  },
  { status: '已放弃报价', generationSubmissionState: 'unconfirmed', generationRoute: 'v2' },
  { ...saved(FOLDER, 'leaf'), resultImages: [picture('gone')] },
  { ...accepted, status: '状态查询暂缓' },
];

const product = (title: string, image: string): Partial<GenerationTask> => ({
  ...saved('D:\\Orvanta\\domestic\\white', image),
  title: `${title}_白底图`,
});

export const whiteTasks: Partial<GenerationTask>[] = [
  {
    ...accepted,
    title: '蘑菇台灯_白底图',
    status: '生成中',
    progress: 62,
    details: { 比例: '1:1', 分辨率: '2K' },
  },
  product('随行杯', 'w-tumbler'),
  { ...product('精华瓶', 'w-bottle'), details: {} },
  product('马克杯', 'w-mug'),
  {
    ...accepted,
    title: '玻璃花瓶_白底图',
    status: '生成失败',
    message: '处理超时，请稍后重试',
    details: { 比例: '1:1', 分辨率: '2K' },
  },
  product('随行杯 大容量保温 夏日限定款', 'w-tumbler'),
];

export const cloneTasks: Partial<GenerationTask>[] = [
  { ...accepted, title: '一键复刻爆款 · 3', status: '生成中', progress: 62, chargedPoints: '3' },
  ...['stone-tumbler', 'stack-tumbler', 'shelf-tumbler', 'ring-tumbler', 'beach-tumbler'].map(
    (name, place) => ({
      ...saved('D:\\Orvanta\\domestic\\hot_clone', name),
      title: `一键复刻爆款 · ${place + 1}`,
      chargedPoints: '3',
    }),
  ),
  {
    ...accepted,
    title: '一键复刻爆款 · 6',
    status: '生成失败',
    message: '处理超时，请稍后重试',
    chargedPoints: '0',
  },
];
