import { optionsOf } from '../../ui/selectOptions';

export type CopyKind = 'douyin' | 'xiaohongshu';

/** The first option of each list is its default. */
const DOUYIN_CONTENT_TYPES = optionsOf({
  cover_hook: '爆款首图',
  product_seed: '产品种草',
  scene_change: '使用前后/场景变化',
  selling_point: '卖点拆解',
  list: '好物清单',
  outfit: '服装穿搭',
  buyer_show: '买家秀图集',
});

const XIAOHONGSHU_CONTENT_TYPES = optionsOf({
  recommendation: '种草推荐',
  experience: '使用体验',
  review: '测评对比',
  avoid_pitfall: '避坑指南',
  tutorial: '搭配教程',
  list: '清单合集',
});

const DOUYIN_TONES = optionsOf({
  strong_hook: '强冲击',
  real_experience: '真实体验',
  tutorial: '干货解释',
  lifestyle: '生活场景',
  soft_promo: '轻促销',
});

const XIAOHONGSHU_TONES = optionsOf({
  real_share: '真实分享',
  professional_review: '专业测评',
  casual: '轻松口语',
  lifestyle: '精致生活',
  tutorial: '干货教程',
});

export const COPY_KINDS = {
  douyin: {
    contentTypes: DOUYIN_CONTENT_TYPES,
    tones: DOUYIN_TONES,
    typeLabel: '图文类型',
    toneLabel: '节奏',
    offerLabel: '活动信息',
    reviewNote:
      '发布前请人工审核虚假承诺、极限词、销量对比和平台违规词。功效类、食品、母婴、美妆、保健品内容需重点审核。',
    button: '生成抖音文案',
  },
  xiaohongshu: {
    contentTypes: XIAOHONGSHU_CONTENT_TYPES,
    tones: XIAOHONGSHU_TONES,
    typeLabel: '笔记类型',
    toneLabel: '语气',
    offerLabel: '价格 / 活动信息',
    reviewNote:
      '发布前请人工审核体验描述、销量、排名、功效、认证和用户评价。医疗、美妆、食品、母婴、保健类内容需重点审核。',
    button: '生成小红书文案',
  },
};

export const COPY_RESULT_LABELS = {
  douyin: { titles: '爆款标题建议', topics: '话题标签', pages: '每页图文建议', risks: '发布前风险检查' },
  xiaohongshu: { titles: '标题建议', topics: '话题', pages: '图片页文字建议', risks: '风险提示' },
};
