import { wireBusinessMode } from '../values/businessMode';
import { contentFieldText, textList } from '../values/fieldText';
import { automaticMainImagePrompt } from './automaticMainImagePrompt';

// These texts tell an image model how to draw a collage ("母图") that the client can cut into equal tiles.
// Other code recognises a collage prompt by fixed words in it (母图, 2×2, 拼版母图, 列, 行, 不要生成单张详情页)
// and replaces the size sentence from "整张母图目标尺寸为 " to its first "。". Keep those words.

export interface ProductMainMotherPromptInput {
  productHint?: string;
  sellingPoints?: string;
  /** Of one tile, such as "3:4". */
  outputRatio?: string;
  businessMode?: string;
  platform?: string;
  /** "auto" when absent; "separate" gives each tile its own requirement; anything else means "combined". */
  promptMode?: string;
  manualPrompts?: readonly string[];
  motherPixelSize?: string;
}

export interface BuyerShowMotherPromptInput {
  productName?: string;
  category?: string;
  scene?: string;
  outputRatio?: string;
  businessMode?: string;
  platform?: string;
  language?: string;
  userRequirements?: string;
  /** False means that no person may be seen. */
  requirePerson?: boolean;
  hasBuyerReference?: boolean;
  /** Choose another model than the one in the buyer's photo. */
  regenerateModel?: boolean;
}

export interface DetailMotherPromptInput {
  productHint?: string;
  detailCount: number;
  outputRatio?: string;
  manualPrompts?: readonly string[];
}

const textOr = (value: unknown, fallback: string): string => contentFieldText(value) || fallback;

const lines = (...entries: string[]): string => entries.filter(Boolean).join('\n');

const COLLAGE_SIZES: ReadonlyMap<string, [mother: string, tile: string]> = new Map([
  ['1:1', ['2880x2880', '1440x1440']],
  ['3:4', ['2160x2880', '1080x1440']],
  ['9:16', ['2016x3584', '1008x1792']],
]);

/** Ratios without sizes of their own take those of the usual ratio. */
function sizeSentence(ratio: string, usualRatio: string): string {
  const sizes = COLLAGE_SIZES.get(ratio.replace(/\s+/g, '')) ?? COLLAGE_SIZES.get(usualRatio) ?? [];
  return `整张母图目标尺寸为 ${sizes[0]}，最终每格裁切后为 ${sizes[1]}。`;
}

const equalTiles = (what: string): string =>
  `左上、右上、左下、右下四格大小完全一致，每一格都是一张完整的${what}。`;
const NO_MARGINS =
  '画面四周不留外边距，格子之间不留缝隙，不加分割线和边框，不出现大小不一的格子或错位的留白。';

const requirementsBlock = (requirements: string): string => requirements && `用户补充要求：\n${requirements}`;

export function buildProductMainMotherPrompt(input: ProductMainMotherPromptInput): string {
  const product = textOr(input.productHint, '商品');
  const ratio = textOr(input.outputRatio, '1:1');
  const ownSize = contentFieldText(input.motherPixelSize);
  const size = ownSize
    ? `整张母图目标尺寸为 ${ownSize}，客户端按 2 列 x 2 行等分裁切，保留母图实际像素，不放大为其他分辨率。`
    : sizeSentence(ratio, '1:1');
  const mode = textOr(input.promptMode, 'auto');
  if (mode === 'auto') {
    return automaticMainImagePrompt({
      product,
      sellingPoints: textOr(input.sellingPoints, '未填写，请根据商品图自动提炼核心卖点。'),
      structure: [
        `母图包含 4 张独立主图方案，布局固定为 2 列 x 2 行，单格比例 ${ratio}。`,
        size,
        equalTiles('主图方案'),
        NO_MARGINS,
      ],
    });
  }
  return lines(
    '请根据上传的商品图生成一张商品主图母图，只能生成一张 2×2 母图，不要生成单张主图。',
    `商品名称 / 类型：${product}。`,
    `母图包含 4 张独立主图方案，布局为 2 列 x 2 行，单格比例 ${ratio}。`,
    size,
    equalTiles('主图方案'),
    NO_MARGINS,
    '用户要求只用来决定四张方案的画面内容，不得改变 2×2 的母图结构。',
    mainImageMarketLine(input),
    '保持商品的结构、颜色、材质、款式和关键细节，不得改变商品类目。',
    '四张方案分别采用不同的构图、光线和场景，商品始终清晰完整。',
    mainImageRequirements(mode, input.manualPrompts ?? []),
  );
}

/** A domestic request without a platform needs no such line. */
function mainImageMarketLine({ businessMode, platform }: ProductMainMotherPromptInput): string {
  const market = textOr(platform, wireBusinessMode(businessMode) === 'cross' ? '跨境电商' : '');
  return market && `面向${market}，按目标市场的电商主图审美设计，但不要在画面中生成文字。`;
}

function mainImageRequirements(mode: string, manualPrompts: readonly string[]): string {
  const requirements = textList(manualPrompts);
  if (mode !== 'separate' || requirements.length === 0) return requirementsBlock(requirements.join('\n\n'));
  const tiles = ['左上', '右上', '左下', '右下'].map(
    (place, index) => `${place}方案：${textOr(manualPrompts[index], '根据商品图自动匹配卖点、构图和文案。')}`,
  );
  return lines('四格内容要求：', ...tiles);
}

export function buildBuyerShowMotherPrompt(input: BuyerShowMotherPromptInput): string {
  const product = textList([input.productName, input.category]).join(' / ') || '商品';
  const ratio = textOr(input.outputRatio, '3:4');
  const isCross = wireBusinessMode(input.businessMode) === 'cross';
  const market = textOr(input.platform, isCross ? '跨境电商' : '国内电商');
  const language = textOr(input.language, isCross ? 'English' : '中文');
  return lines(
    '请根据上传的商品图生成一张买家秀母图，只能生成一张 2×2 母图，不要生成单张图片。',
    `商品名称 / 类型：${product}。`,
    `母图包含一组 4 张买家秀照片，布局为 2 列 x 2 行，单格比例 ${ratio}。`,
    sizeSentence(ratio, '3:4'),
    equalTiles('买家秀照片'),
    NO_MARGINS,
    '每一格都像真实用户随手拍下的照片：日常生活场景，自然真实的光线，不过度修图，不像官方海报。',
    '保持商品的外观、结构、颜色、材质和关键细节，不得改变商品类目。',
    '不要添加品牌标志、水印、店铺名称、二维码、平台界面、大幅促销文字或联系方式。',
    `面向${market}，文案语言：${language}。`,
    requirementsBlock(textList([input.scene, input.userRequirements]).join('\n')),
    buyerShowPeople(input),
  );
}

function buyerShowPeople(input: BuyerShowMotherPromptInput): string {
  if (input.requirePerson === false) {
    return '整组照片只展示自然环境中的商品，不出现人物或人脸；参考图只用于参考场景、构图和氛围，不采用其中的人物。';
  }
  let model = '先确定一位成年模特，再由这位模特完成四张照片。';
  if (input.hasBuyerReference) {
    model = input.regenerateModel
      ? '不采用买家参考图中的人物，另选一位成年模特；四格都是这位模特，不得每格换人。'
      : '买家参考图中的成年人物是本组唯一的模特。';
  }
  return lines(
    '【同组人物一致性：必须遵守】',
    '四张照片使用同一位成年模特，只改变姿势、拍摄角度和场景。',
    model,
    '必须出现真人；四格中人物的脸型、五官、年龄、性别、肤色和发型完全一致，不得更换性别或身份。',
    '场景和用户要求都不得改变这位模特的身份；每组商品各自选定自己的模特。',
  );
}

export function buildDetailMotherPrompt(input: DetailMotherPromptInput): string {
  const count = input.detailCount === 9 ? 9 : 6;
  return lines(
    '请根据上传的商品图生成一张详情页母图，只能生成一张拼版母图，不要生成单张详情页、单张海报或一张连续长图。',
    `商品名称 / 类型：${textOr(input.productHint, '商品')}。`,
    `母图必须包含 ${count} 张独立详情页方案，固定布局为 3 列 x ${count / 3} 行。`,
    `每一格都是一张完整独立的详情页画面，单格比例 ${textOr(input.outputRatio, '3:4')}，所有格子大小完全一致。`,
    '各格按固定网格从左到右、从上到下依次排列，每一格边界清晰，不得融合成一张画面或一个大场景。',
    '画面四周不留外边距，格子之间不留缝隙，不加装饰边框，以便客户端按固定网格裁切。',
    '不要出现无意义的乱码文字、水印、二维码、联系方式或平台界面；用简洁的详情页视觉元素表现卖点，不要用大段难以辨认的文字。',
    '每一张突出一个不同的卖点，例如首屏卖点、核心功能、材质细节、使用场景、对比优势、售后保障。',
    requirementsBlock(textList(input.manualPrompts).join('\n\n')),
  );
}

const DESCRIBES_DETAIL_GRID = /详情页母图|拼版母图|固定网格|3\s*列\s*x\s*[23]\s*行|3\s*[x×]\s*[23]/;
const DEMANDS_ONE_COLLAGE = /不要(?:返回|生成)单张详情页|固定 3 列网格/;

/** Any detail prompt as a collage prompt; one that describes the grid itself keeps its words. */
export function ensureDetailMotherPrompt(prompt: string, options: DetailMotherPromptInput): string {
  const own = stripProductMainMarketLine(prompt);
  const collage = DESCRIBES_DETAIL_GRID.test(own)
    ? own
    : buildDetailMotherPrompt({ ...options, manualPrompts: [own] });
  if (DEMANDS_ONE_COLLAGE.test(collage)) return collage;
  return `${collage}\n必须返回一张完整拼版母图：固定 3 列网格，每格是独立详情页方案；不要返回单张详情页、单张海报或连续长图。`;
}

/** Removes every line that names market and language, as `buildBuyerShowMotherPrompt` writes it. */
export const stripProductMainMarketLine = (prompt: string): string =>
  prompt.trim().replace(/(?:\r?\n)?面向[^，。\r\n]+，文案语言：[^。\r\n]+。?/g, '');
