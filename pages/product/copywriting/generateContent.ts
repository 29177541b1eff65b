import { recordText, textList } from '../../../contracts/values/fieldText';
import type { PageKey } from '../../../contracts/values/pages';
import type { ApiClient } from '../../api/ApiClient';
import { repeatLostOrders } from '../../api/transport/repeatLostOrders';
import { makeClientRequestId } from '../../base/requestIds';
import {
  assertContentReply,
  type ContentTexts,
  contentSource,
  hasContentTexts,
  joinBlocks,
} from './ContentPackage';

/** `page` is where a result of the kind is used. */
export const CONTENT_AGENT_KINDS: readonly { value: string; label: string; note: string; page: PageKey }[] = [
  {
    value: 'xiaohongshu_note',
    label: '小红书笔记',
    note: '种草笔记、体验文案、话题建议',
    page: 'xiaohongshu_note',
  },
  { value: 'douyin_image_text', label: '抖音图文', note: '图集标题、正文和配图建议', page: 'douyin_post' },
  { value: 'short_video_script', label: '视频脚本文案', note: '镜头节奏、字幕和卖点顺序', page: 'video' },
  {
    value: 'live_selling_script',
    label: '电商口播带货脚本',
    note: '口播开场、痛点、转化话术',
    page: 'video',
  },
  { value: 'store_visit_script', label: '探店脚本', note: '探店结构、镜头和旁白', page: 'video' },
  { value: 'product_video_prompt', label: '商品展示视频提示词', note: '可复制到视频生成页', page: 'video' },
  { value: 'video_reverse_prompt', label: '视频反推提示词', note: '根据视频描述反推生成方向', page: 'video' },
  { value: 'marketing_caption', label: '营销图智能配文', note: '主图/海报配文与短标题', page: 'poster' },
];

export const CONTENT_PLATFORM_OPTIONS = [
  { value: 'xiaohongshu', label: '小红书' },
  { value: 'douyin', label: '抖音' },
  { value: 'kuaishou', label: '快手' },
  { value: 'tiktok', label: 'TikTok' },
  { value: 'taobao', label: '淘宝/天猫' },
  { value: 'generic', label: '通用' },
];

export const defaultContentDraft = {
  kind: 'xiaohongshu_note',
  platform: 'xiaohongshu',
  productName: '',
  category: '',
  sellingPoints: '',
  targetAudience: '',
  materialBrief: '',
  requirement: '',
  tone: '专业、克制、真实',
  durationSeconds: '30',
};

export type ContentDraft = typeof defaultContentDraft;

export interface ContentResult extends ContentTexts {
  /** The reply's own message. */
  readonly rawMessage: string;
}

function normalizeContentResult(reply: unknown): ContentResult {
  const source = contentSource(reply);
  const list = (...names: string[]) => textList(names.map((name) => source[name]).find(Boolean));
  const texts = {
    titleOptions: list('title_options', 'titleOptions', 'titles'),
    body: recordText(source, ['body', 'content', 'script', 'caption', 'prompt', 'text']),
    topics: list('topics', 'tags'),
    imageTextSuggestions: list('image_text_suggestions', 'imageTextSuggestions', 'suggestions'),
    riskWarnings: list('risk_warnings', 'riskWarnings', 'warnings'),
  };
  assertContentReply(reply, hasContentTexts(texts));
  return { ...texts, rawMessage: recordText(reply, ['message', 'msg', 'reason']) };
}

/** The request has no fields for requirement, material and duration, so they travel in its usage scene. */
export async function generateContent(
  apiClient: Pick<ApiClient, 'generateContentPackage'>,
  draft: ContentDraft,
): Promise<ContentResult> {
  const material = draft.materialBrief.trim();
  const seconds = draft.durationSeconds.trim();
  const usage = [
    draft.requirement.trim(),
    material && `素材说明：${material}`,
    seconds && `目标时长：${seconds}秒`,
  ];
  const request = {
    platform: draft.platform === 'xiaohongshu' ? 'xiaohongshu' : 'douyin',
    content_type: draft.kind,
    tone: draft.tone,
    product_name: draft.productName,
    category: draft.category,
    selling_points: draft.sellingPoints,
    target_audience: draft.targetAudience,
    usage_scene: usage.filter(Boolean).join('\n'),
    client_request_id: makeClientRequestId('content-agent'),
  };
  return repeatLostOrders(request, async (order) =>
    normalizeContentResult(await apiClient.generateContentPackage(order)),
  );
}

export const contentResultText = (result: ContentTexts): string =>
  joinBlocks([
    ['标题：\n', result.titleOptions.join('\n')],
    ['正文/脚本文案：\n', result.body],
    ['话题：', result.topics.join(' ')],
    ['配图建议：\n', result.imageTextSuggestions.join('\n')],
    ['风险提醒：\n', result.riskWarnings.join('\n')],
  ]);
