import type { LocalAssetItem } from '../../library/localAssets';

/** The line under an asset's name in the picker, such as "12/26 · 1.5MB". */
export const assetDetails = ({ createdAt = '', size }: Pick<LocalAssetItem, 'createdAt' | 'size'>): string =>
  [dayText(new Date(createdAt)), sizeText(size)].filter(Boolean).join(' · ');

const dayText = (time: Date): string =>
  Number.isNaN(time.getTime()) ? '' : `${time.getMonth() + 1}/${time.getDate()}`;

function sizeText(bytes: number): string {
  if (!(bytes > 0)) return '';
  if (bytes < 1024) return `${bytes}B`;
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)}KB` : `${(bytes / 1024 ** 2).toFixed(1)}MB`;
}
