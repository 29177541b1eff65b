import { expect, it } from 'vitest';
import { breadcrumbOf, sideNavGroups } from './navGroups';
import { changeBusinessMode, firstNavigation, navigate, returnFromGuide } from './navigation';

const crossBorder = changeBusinessMode(firstNavigation, 'crossBorder');

it.each([
  // A page that only the domestic market has leads back to it; every other page stays in the current one.
  ['task_center', 'domestic'],
  ['history', 'crossBorder'],
  ['guide', 'crossBorder'],
  ['hot_clone', 'crossBorder'],
  ['batch', 'crossBorder'],
])('opens %s from the cross-border market in the %s one', (page, businessMode) => {
  expect(navigate(crossBorder, page)).toMatchObject({ page, businessMode, overviewOpen: false });
});

it('ignores pages that can not be opened', () => {
  for (const page of ['product', 'product_main_ai', 'usage', 'nowhere']) {
    expect(navigate(firstNavigation, page)).toBe(firstNavigation);
  }
});

it('keeps every page once, and the two keys of the tools page together', () => {
  const pages = ['video_tools', 'video_subtitle_erase', 'dashboard', 'history'];
  const state = pages.reduce((at, page) => navigate(at, page), firstNavigation);
  expect(state.kept.map(({ key }) => key)).toEqual([
    'domestic:dashboard',
    'domestic:video_tools',
    'domestic:history',
  ]);
  expect(state.kept[1]?.page).toBe('video_subtitle_erase');
});

it('returns from the guide to where it was first opened from', () => {
  const inGuide = navigate(navigate(navigate(crossBorder, 'history'), 'guide'), 'guide');
  const back = returnFromGuide(inGuide);
  expect(back).toMatchObject({ page: 'history', businessMode: 'crossBorder' });
  expect(returnFromGuide(back)).toMatchObject({ page: 'dashboard', businessMode: 'domestic' });
});

const outline = (businessMode: 'domestic' | 'crossBorder') =>
  sideNavGroups(businessMode).map(
    ({ title, items }) => `${title}：${items.map(({ label }) => label).join('、')}`,
  );

it('groups the navigation by task', () => {
  expect(outline('domestic')).toEqual([
    '工作台：工作台首页、创作画布、Vessa Agent',
    '图片创作：图片生成、批量换装、姿势参考生图、商品套图、白底图、SKU 图片生成、买家秀生成、模特换姿',
    '视频创作：视频生成、动作迁移、视频高清、字幕擦除、视频处理、视频换人、数字人口播、视频去水印、暗水印去除',
    '文案脚本：Vessa编导台、小红书笔记生成、抖音图文生成',
    '批量生产：一键商品素材包、买家秀批量、详情页批量、国内视频批量',
    '素材管理：爆款采集、资产库、风格库、模板库',
    '任务记录：统一任务队列、历史记录',
    '账号与支持：子账号管理、账号点数、充值、工单、帮助与账号',
  ]);
  expect(outline('crossBorder')).toEqual([
    '工作台：创作画布、Vessa Agent',
    '图片创作：图片生成、批量换装、姿势参考生图、白底图、SKU 图片生成、买家秀生成',
    '视频创作：跨境视频、动作迁移、视频高清、字幕擦除、视频处理、视频换人',
    '批量生产：跨境详情页批量',
    '素材管理：本机共用素材、跨境模板',
    '任务记录：跨境历史',
    '账号与支持：子账号管理、账号点数、充值、工单、帮助与账号',
    '批量创作：买家秀批量、跨境视频批量',
    '实用工具：视频链接下载',
  ]);
});

it('the breadcrumb shows the group and the entry', () => {
  const groups = sideNavGroups('domestic');
  expect(breadcrumbOf(groups, 'ai_director', 'domestic')).toEqual(['文案脚本', 'Vessa编导台']);
  expect(breadcrumbOf(groups, 'agent_access', 'domestic')).toEqual(['工作区', '外部 Agent']);
});
