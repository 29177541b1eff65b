import type { EcommerceSetItem } from '../legacy/ecommerceSetEntries';

export const SET_MODES = ['main_image_set', 'detail_page_set'] as const;
export type SetMode = (typeof SET_MODES)[number];

export const MAX_SET_COUNT = 12;
export const SET_COUNT_CHOICES = Array.from({ length: MAX_SET_COUNT }, (_, place) => place + 1);

/** The counts with their own row of image types. A model allows these unless the service names others. */
export const BASE_SET_COUNTS = [4, 6, 9, 12] as const;

type ImageTypeTable = Record<(typeof BASE_SET_COUNTS)[number], string>;

const DETAIL_SET_IMAGE_TYPES: ImageTypeTable = {
  4: '首图 / 主视觉,卖点图 / 功效,细节图 / 材质,收尾图 / CTA',
  6: '首图 / 主视觉,卖点图 / 功效,成分图 / 配料,细节图 / 材质,场景图 / 使用,收尾图 / CTA',
  9: '首图 / 主视觉,卖点图 / 功效,场景图 / 使用,成分图 / 配料,细节图 / 材质,结构图 / 功能,对比图 / 痛点,包装图 / 到手,收尾图 / CTA',
  12: '首图 / 主视觉,卖点图 / 功效,成分图 / 配料,场景图 / 使用,细节图 / 材质,结构图 / 功能,对比图 / 痛点,场景图 / 使用,卖点图 / 功效,包装图 / 到手,细节图 / 材质,收尾图 / CTA',
};

const MAIN_SET_IMAGE_TYPES: ImageTypeTable = {
  4: '标准主图,场景主图,卖点主图,细节主图',
  6: '标准主图,场景主图,卖点主图,白底主图,SKU / 套装主图,质感细节主图',
  9: '标准主图,白底主图,场景主图,卖点主图,人群痛点主图,细节主图,材质主图,套装 / SKU 主图,转化主图',
  12: '标准主图,白底主图,场景主图,卖点主图,人群痛点主图,细节主图,材质主图,套装 / SKU 主图,转化主图,多角度主图,使用前后 / 对比主图,品牌质感主图',
};

export const isSetMode = (value: unknown): value is SetMode => SET_MODES.some((mode) => mode === value);

export const imageSetModeLabel = (mode: unknown): string =>
  mode === 'main_image_set' ? '主图套图' : '详情页套图';

export const defaultSetRatio = (mode: SetMode): string => (mode === 'main_image_set' ? '1:1' : '4:5');

function roundHalfToEven(dividend: number, divisor: number): number {
  const quotient = Math.floor(dividend / divisor);
  const twiceRest = 2 * (dividend % divisor);
  return twiceRest > divisor || (twiceRest === divisor && quotient % 2 === 1) ? quotient + 1 : quotient;
}

/** A count without its own row samples the next longer row evenly, keeping its first and last type. */
export function imageTypesFor(mode: SetMode, count: number): string[] {
  const table = mode === 'main_image_set' ? MAIN_SET_IMAGE_TYPES : DETAIL_SET_IMAGE_TYPES;
  const row = table[BASE_SET_COUNTS.find((base) => base >= count) ?? MAX_SET_COUNT].split(',');
  return Array.from(
    { length: count },
    (_, place) => row[count === 1 ? 0 : roundHalfToEven(place * (row.length - 1), count - 1)] ?? '',
  );
}

/** A plan without an analysis. Each image takes the prompt that `previous` holds for its index. */
export const defaultSetItems = (
  mode: SetMode,
  count: number,
  ratio: string,
  previous: readonly Pick<EcommerceSetItem, 'index' | 'prompt'>[] = [],
): EcommerceSetItem[] =>
  imageTypesFor(mode, count).map((imageType, place) => ({
    index: place + 1,
    image_type: imageType,
    ratio,
    references: [],
    prompt: previous.find(({ index }) => index === place + 1)?.prompt ?? '',
    negative_prompt: '',
  }));
