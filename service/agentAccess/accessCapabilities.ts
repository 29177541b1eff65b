/*
 * Builds the answer that tells a client which features exist, what each can do and where its work
 * runs. The feature list is derived from the table once, when the module loads, while the answer
 * is assembled per call because its addresses come from the state's origin. The code that creates
 * grants checks against the same list and limits, so a change here alters both what is announced
 * and what is accepted.
 */
import type { ServiceState } from '../state/ServiceState';

const slice = 'grid_slice';

/** Key, name, whether it generates in the cloud, and its operations on the user's computer. */
const table: [string, string, boolean, string[]][] = [
  ['multi_image', '图片生成', true, []],
  ['white', '白底图', true, []],
  ['buyer_show', '买家秀生成', true, [slice]],
  ['pose_studio', '模特换姿', true, ['library.upload']],
  ['canvas', '创作画布', true, ['export']],
  ['ai_director', 'Vessa 编导台', true, ['export', 'merge']],
  ['watermark_remove', '视频去水印', false, ['remove']],
  ['digital_human', '数字人口播', false, []],
  ['product_package', '一键商品素材包', true, ['export', slice]],
  ['buyer_show_batch', '买家秀批量', true, [slice]],
  ['batch', '批量生成', true, [slice]],
  ['asset_library', '资产库', false, ['list', 'import', 'update', 'delete', 'read', 'upload']],
  ['dou_shop_collector', '爆款采集', false, ['status', 'products.list', 'products.get', 'products.export']],
];

/**
 * Traced through: canvas gives generate and export at local_and_cloud, white gives generate alone
 * at cloud, and watermark_remove gives remove alone at local.
 */
export const features = table.map(([key, name, inCloud, local]) => {
  // A row with neither cloud work nor local operations, such as digital_human, ends up with an
  // empty list and is therefore disabled.
  const operations = inCloud ? ['generate', ...local] : local;
  return {
    key,
    name,
    enabled: operations.length > 0,
    business_modes: key === 'dou_shop_collector' ? ['domestic'] : ['domestic', 'cross'],
    operations,
    execution_location: local.length === 0 ? 'cloud' : inCloud ? 'local_and_cloud' : 'local',
    reason: null,
  };
});

export const limits = { max_grants: 20, max_expires_days: 365 };

export const mcpUrl = (state: ServiceState) => `${state.origin}/mcp`;

export const accessCapabilities = (state: ServiceState) => ({
  schema_version: 1,
  available: true,
  wallet_mode: 'separate',
  business_modes: ['domestic', 'cross'],
  limits,
  connection: { mcp_url: mcpUrl(state), api_base_url: state.origin },
  features,
  wallets: ['image', 'video'].map((kind) => ({ kind, available_points: null })),
});
