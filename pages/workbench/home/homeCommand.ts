import type { PageKey } from '../../../contracts/values/pages';

/** The first match decides. */
const routes: readonly (readonly [RegExp, PageKey | 'copywriting'])[] = [
  [/主图|商品图|图片/, 'multi_image'],
  [/白底/, 'white'],
  [/sku|规格/i, 'sku_image'],
  [/口播|脚本|小红书|笔记|文案|配文|探店/, 'copywriting'],
  [/暗水印|隐水印/, 'hidden_watermark_remove'],
  [/去水印/, 'watermark_remove'],
  [/视频|动作/, 'video'],
  [/资产|素材库/, 'asset_library'],
];

/** The page that a sentence asks for; copywriting has two, so the user chooses. */
export function routeHomeCommand(command: string): PageKey | 'copywriting' | null {
  if (!command.trim()) return null;
  return routes.find(([words]) => words.test(command))?.[1] ?? 'task_center';
}
