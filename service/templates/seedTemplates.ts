/**
 * Builds the bodies of create requests for a set of sample templates. Small helpers turn prompts
 * into payloads under the field names of each kind of workspace, numbering them from 1 where there
 * are several. The seeds are then mapped to bodies in which the position gives the client id and
 * the workspace name gives the business mode.
 */
const numbered = (field: (number: number) => string, prompts: string[]) =>
  Object.fromEntries(prompts.map((prompt, index) => [field(index + 1), prompt]));

/**
 * Two prompts become `prompt_主图方案1提示词` and `prompt_主图方案2提示词`, in the order given.
 */
const mainImages = (...prompts: string[]) => numbered((number) => `prompt_主图方案${number}提示词`, prompts);
const detailImages = (...prompts: string[]) =>
  numbered((number) => `prompt_详情页方案${number}提示词`, prompts);
const onePrompt = (prompt: string) => ({ prompt_提示词: prompt });
const videoPrompt = (prompt: string) => ({ 'prompt_动作描述 / 视频提示词': prompt });

/**
 * The group has to be one that Templates accepts, since a create with another group throws. A
 * workspace containing 跨境 makes the template `cross`: 跨境主图 does, while 四图生成 stays `domestic`.
 */
type Seed = [group: string, workspace: string, name: string, payload: Record<string, string>];

/**
 * Order matters: the first entry becomes `seed-1`, and templateSubject dates each entry further
 * back than the one before. Inserting an entry shifts the client ids and times of those after it.
 */
const seeds: Seed[] = [
  [
    'main',
    '四图生成',
    '护肤精华 · 清晨窗光',
    mainImages(
      '精华瓶立在石膏圆台正中，清晨窗光从左侧斜射进来，墙面留下窗格的影子，画面上方留出四分之一放标题。',
      '雾蓝色背景，瓶身四周散落大小不一的珍珠，表现水润与光泽。柔和顶光，不要水花，左右各留一栏写卖点。',
      '微距拍摄木纹瓶颈与磨砂瓶身的交界，侧逆光勾出边缘，背景虚化成暖灰色，标签文字保持清晰。',
      '灰绿色拱形壁龛，右侧放同系列面霜，正面柔光，地面留一点倒影，不加花瓣和丝带。',
    ),
  ],
  [
    'main',
    '四图生成',
    '随行杯 · 夏日海岸',
    { prompt_主图综合提示词: '随行杯放在浅色沙滩上，远处是海平线，午后阳光，画面清爽通透。' },
  ],
  [
    'main',
    '单图生成',
    '新品海报 · 大面积留白',
    { prompt_单图提示词: '商品位于画面下三分之一，米白色背景，上方留白放标题，光影柔和。' },
  ],
  [
    'main',
    '单图生成',
    '年货礼盒 · 暖红氛围',
    { prompt_单图提示词: '深红色绒布背景，礼盒半开，暖色侧光，点缀少量金色，不要出现文字。' },
  ],
  ['main', '白底图', '标准白底 · 保留投影', onePrompt('主体居中，占画面八成，底部保留自然的浅投影。')],
  [
    'main',
    '小红书笔记生成',
    '好物分享 · 一周体验',
    onePrompt('用第一人称记录一周的使用感受，先说结论，再列三个细节。'),
  ],
  ['main', '抖音图文生成', '三秒抓住痛点', onePrompt('首图用一句话点出痛点，随后每张图只讲一个卖点。')],
  [
    'detail',
    '详情页图片',
    '秋冬针织 · 面料与尺码',
    detailImages(
      '首屏展示整体上身效果，暖灰色背景。',
      '微距展示针织纹理和袖口走线。',
      '平铺展示，标出肩宽、胸围和衣长的位置。',
    ),
  ],
  [
    'buyer_show',
    '买家秀生成',
    '通勤随手拍',
    onePrompt('早高峰的写字楼大堂，手机随手拍，自然光，略带运动模糊。'),
  ],
  [
    'hot_clone',
    '一键复刻爆款',
    '沿用构图，更换配色',
    onePrompt('保留参考图的构图和光位，背景改为与商品同色系的浅色。'),
  ],
  ['video', '视频生成', '环绕展示 · 慢速推近', videoPrompt('镜头绕商品半圈后缓慢推近，停在材质细节上。')],
  [
    'main',
    '跨境主图',
    '厨房场景 · 北美风格',
    { prompt_主图综合提示词: '明亮的开放式厨房，白色石英台面，商品位于前景，不出现中文。' },
  ],
  [
    'detail',
    '跨境详情页',
    '功能图解 · 英文标注',
    detailImages('首屏突出商品全貌和一句英文卖点。', '用三个图标说明核心功能。'),
  ],
  ['video', '跨境视频', '开箱短片', videoPrompt('俯拍双手打开包装，取出商品并转向镜头。')],
];

/** What the main account has saved before: bodies of create requests, newest first. */
export const seedTemplates = seeds.map(([group, workspace, name, payload], index) => ({
  client_template_id: `seed-${index + 1}`,
  business_mode: workspace.includes('跨境') ? 'cross' : 'domestic',
  group,
  workspace,
  name,
  payload,
}));
