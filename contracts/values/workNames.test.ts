import { expect, test } from 'vitest';
import type { BusinessMode } from './businessMode';
import { workLabel } from './workNames';

test.each<[string[], string, BusinessMode?]>([
  [[''], '生成任务'],
  [['电商套图设计器'], '商品套图'],
  [['Product Main'], '四图生成'],
  [['detail-page'], '详情页图片'],
  [['买家秀批量'], '买家秀批量'],
  [['image'], 'SKU 图片生成'],
  [['motion_transfer'], '动作迁移'],
  [['自定义'], '自定义'],
  [['some_tool'], 'some tool'],
  // The request id names the page where workspace and type are shared.
  [['outfit-pair-1766800000000-1a2b3c4d', 'poster', 'poster'], '批量换装'],
  [['pose-generation-1766800000000-1a2b3c4d', 'multi_image'], '姿势参考生图'],
  [['batch-detail-1766800000000-1a2b3c4d-1', 'detail'], '详情页批量'],
  [['6f9619ff-8b86-4d01-b42d-00cf4fc964ff-1-white_bg', 'white_bg'], '一键商品素材包'],
  [['content-agent-1766800000000-1a2b3c4d', 'xiaohongshu_note'], '小红书笔记生成'],
  [['video'], '跨境视频', 'crossBorder'],
  [['watermark_remove'], '视频链接下载', 'crossBorder'],
  [['digital_human'], '数字人口播', 'crossBorder'],
])('%j is called %s', (names, label, businessMode = 'domestic') => {
  expect(workLabel(names, businessMode)).toBe(label);
});
