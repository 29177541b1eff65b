import { FileText, ImageIcon, type LucideIcon, Music, Package, Video } from 'lucide-react';

/** In the order of the filter. */
export const ASSET_KIND_LABELS: Readonly<Record<string, string>> = {
  all: '全部类型',
  image: '图片',
  video: '视频',
  audio: '音频',
  document: '文档',
  package: '素材包',
};

export const ASSET_SOURCE_LABELS: Readonly<Record<string, string>> = {
  all: '全部来源',
  generated: 'AI 生成资产',
  imported: '用户导入资产',
  package: '商品素材包',
  script: '脚本资产',
  style: '我的风格库',
};

const icons: Readonly<Record<string, LucideIcon>> = {
  video: Video,
  audio: Music,
  document: FileText,
  package: Package,
};

/** The icon for an asset without a picture. */
export const assetKindIcon = (kind: string): LucideIcon => icons[kind] ?? ImageIcon;
