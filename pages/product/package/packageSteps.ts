export const PACKAGE_STEP_ORDER = ['main_images', 'white_bg', 'detail_images', 'sku_images'] as const;

export type PackageStep = (typeof PACKAGE_STEP_ORDER)[number];

const byStep = (
  main: string,
  white: string,
  detail: string,
  sku: string,
): Readonly<Record<PackageStep, string>> => ({
  main_images: main,
  white_bg: white,
  detail_images: detail,
  sku_images: sku,
});

export const PACKAGE_STEP_LABELS = byStep('主图', '白底图', '详情页', 'SKU 图片');
export const PACKAGE_TAB_LABELS = byStep('主图参数', '白底图参数', '详情页参数', 'SKU 参数');
export const PACKAGE_STEP_FOLDERS = byStep('主图', '白底图', '详情页', 'SKU图片');
export const PACKAGE_FILE_NAMES = byStep('main', 'white', 'detail', 'sku');
export const PACKAGE_REPORT_TITLES = byStep('主图生成', '白底图生成', '详情页生成', 'SKU 图片');
export const PACKAGE_REPORT_COUNT_LABELS = byStep('主图', '白底图', '详情页', 'SKU 图');
export const PACKAGE_STEP_WORKSPACES = byStep('product_main', 'white_bg', 'detail', 'image');
export const PACKAGE_TASK_TYPES = byStep('product_main', 'white_bg', 'detail_collage', 'sku_image');

export const PACKAGE_DETAIL_COUNT = 9;

/** These steps ask for one square grid of pictures, which the client cuts. */
export const PACKAGE_GRID_SIDES: Readonly<Partial<Record<PackageStep, number>>> = {
  main_images: 2,
  detail_images: 3,
};

/** The files that one request of the step gives. */
export const packageOutputCount = (step: PackageStep): number => (PACKAGE_GRID_SIDES[step] ?? 1) ** 2;

export const PACKAGE_UNDER_WAY = '这批商品正在处理，结果会自动更新';
