/*
 * Relates the library's types to their folders, kinds, file extensions and MIME types. An import
 * derives the type from the extension when the request names no known one; kind and folder then
 * follow from the type. The lookups by extension expect lower case without the dot, and have a
 * fallback for unknown ones.
 */
import { extname } from 'node:path';
import type { LocalAssetKind } from '../../contracts/bridge/assetChannels';
import { extensionFromAsset } from '../files/fileSignatures';

/** The types of the library's materials, each with its folder. */
export const localAssetTypeFolders: Readonly<Record<string, string>> = {
  image_product: '商品图',
  image_sku: 'SKU图',
  image_white_bg: '白底图',
  image_model: '模特参考',
  image_scene: '场景参考',
  image_buyer_show: '买家秀参考',
  image_reference: '通用参考',
  video_reference: '视频参考',
  video_motion: '动作参考',
  audio_voice: '音频',
  script_text: '脚本',
  storyboard: '分镜',
  product_package: '商品素材包',
  generated_result: '生成结果',
};

/**
 * `Object.hasOwn` keeps inherited names such as `toString` from passing as types. An update passes
 * the asset's present type as the fallback, so an unknown type changes nothing.
 */
export function normalizeLocalAssetType(value: unknown, fallback = 'image_reference'): string {
  const type = String(value ?? '').trim();
  return Object.hasOwn(localAssetTypeFolders, type) ? type : fallback;
}

/**
 * Whatever has no rule counts as an image, `generated_result` included.
 */
export function kindFromAssetType(type: string): LocalAssetKind {
  if (type.startsWith('video_')) return 'video';
  if (type === 'audio_voice') return 'audio';
  if (type === 'script_text' || type === 'storyboard') return 'document';
  return type === 'product_package' ? 'package' : 'image';
}

/**
 * The patterns match the whole extension: `docx?` takes `doc` and `docx`, but not `docxx`.
 */
const typesByExtension: [RegExp, string][] = [
  [/^(?:mp4|mov|webm|m4v)$/, 'video_reference'],
  [/^(?:mp3|wav|m4a|aac)$/, 'audio_voice'],
  [/^(?:txt|md|docx?|pdf)$/, 'script_text'],
];

export const typeFromExtension = (extension: string): string =>
  typesByExtension.find(([pattern]) => pattern.test(extension))?.[1] ?? 'image_reference';

const mimeTypes: Record<string, string> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  txt: 'text/plain',
  md: 'text/markdown',
  pdf: 'application/pdf',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
};

const unknownType = 'application/octet-stream';

export const mimeTypeFromExtension = (extension: string): string => mimeTypes[extension] ?? unknownType;

/** Whether the system shows such a file when it is opened, and never runs it. */
export function isShownWhenOpened(path: string): boolean {
  // `A.PDF` gives `pdf`, which is listed. An extension missing from the list, such as `m4v`, is
  // left to the second check.
  const isDocument = mimeTypeFromExtension(extname(path).slice(1).toLowerCase()) !== unknownType;
  return isDocument || extensionFromAsset(path) !== 'bin';
}
