import type { PageKey } from '../../contracts/values/pages';
import { compactPointText } from '../../contracts/values/points';
import { estimatedVideoPoints } from '../../contracts/video/videoFormOptions';

/** Shown instead of an estimate. */
export const SETTLEMENT_POINTS_NOTE = '扣点以实际结算为准';

const isPosterOrProduct = (page: PageKey): boolean => page === 'poster' || page === 'product';

export const posterResolutionPoints = (tier = '4K'): string =>
  /[12]K/i.test(tier.replace(/\s+/g, '')) ? '0.5' : '0.8';

export function outputCountForCost(page: PageKey): number {
  if (page === 'detail') return 9;
  return page === 'product' || page === 'buyer_show' ? 4 : 1;
}

/** The default estimate, for accounts and models that the service doesn't quote. */
export function estimatedPointsForPage(
  page: PageKey,
  videoModel = 'video_google_omni',
  seconds = '6',
  tier = '4K',
  imageModel = 'image_gpt',
): string {
  if (page === 'video') return estimatedVideoPoints(videoModel, seconds);
  if (isPosterOrProduct(page) && imageModel === 'image_vessa2_5') return '1.00';
  const isVessa21 = isPosterOrProduct(page) && imageModel === 'image_nanoBanana2_1';
  if (isVessa21 || imageModel === 'image_gpt' || imageModel === 'image_gpt_2_5') return '等待服务端报价';
  if (page === 'product' && imageModel === 'image_gpt_fast') return '2';
  if (page === 'poster') return posterResolutionPoints(tier);
  return ['hot_clone', 'xiaohongshu_note', 'douyin_post'].includes(page) ? '等待服务端估算' : '1.0';
}

export function submitCostLabelForPage(
  page: PageKey,
  estimateText: string,
  imageModel = 'image_gpt',
): string {
  const estimate = estimateText.trim();
  if (!estimate || page === 'video') return '';
  const perPicture = (points: string) =>
    `预计 ${points} 点/${page === 'product' ? '张母图' : '张'}，实际扣点以服务端为准`;
  if (isPosterOrProduct(page) && imageModel === 'image_vessa2_5') return perPicture('1.00');
  if (/等待|服务端/.test(estimate)) return '扣点以服务端为准';
  if (isPosterOrProduct(page) && imageModel === 'image_nanoBanana2_1') return perPicture(estimate);
  const total = `预计 ${compactPointText(estimate)} 点`;
  if ((page !== 'product' && page !== 'detail') || !Number.isFinite(Number(estimate))) return total;
  return `单张 ${compactPointText(Number(estimate) / outputCountForCost(page))} 点，${total}`;
}

export const submitLabelWithCost = (label: string, cost: string): string =>
  cost.trim() ? `${label}（${cost.trim()}）` : label;
