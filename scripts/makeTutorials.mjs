// Draws the clips in pages/public/tutorials: three steps each, three seconds a step. Needs FFmpeg and a Chinese font.
// Usage: node scripts/makeTutorials.mjs
import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { projectRoot } from './projectRoot.mjs';

const SAVED = '结果会自动保存到输出目录';

/**
 * `file` names the clip that is written, `picture` a .webp file in service/pictures.
 */
const tutorials = [
  {
    file: 'product-main',
    title: '四图生成',
    picture: 'window',
    steps: [
      '上传商品图，场景图和模特图选填',
      '填写四个方案的提示词，或读取模板',
      '开始生成，四张主图自动保存',
    ],
  },
  {
    file: 'detail-image',
    title: '详情页图片',
    picture: 'pearls',
    steps: ['上传商品图，填写商品名称', '选择生成方式、比例和模型', '开始生成，九张详情页自动保存'],
  },
  {
    file: 'white-bg',
    title: '白底图',
    picture: 'w-tumbler',
    steps: ['上传一张或多张商品图', '选择模型，按需填写补充要求', SAVED],
  },
  {
    file: 'buyer-show',
    title: '买家秀生成',
    picture: 'beach-tumbler',
    steps: ['上传商品图，买家秀参考图选填', '说明想要的场景，选择比例', '开始生成，四张买家秀自动保存'],
  },
  {
    file: 'hot-clone',
    title: '一键复刻爆款',
    picture: 'stone-tumbler',
    steps: ['先上传参考图，再上传自有商品图', '描述要保留的构图和氛围', SAVED],
  },
  {
    file: 'motion-transfer',
    title: '动作迁移',
    picture: 'sport',
    steps: ['上传主体图片', '上传动作参考视频，选择清晰度', SAVED],
  },
];

/**
 * @param {(typeof tutorials)[number]} tutorial
 * @param {number} current the step that is highlighted
 */
async function drawSlide({ title, picture, steps }, current) {
  const rows = steps.map((text, index) => {
    // The rows' centres are at 320, 408 and 496.
    const y = 320 + index * 88;
    const [disc, digit, ink] =
      index === current ? ['#2f4bea', '#fff', '#1a1a19'] : ['#e7e7e4', '#51514d', '#6b6b65'];
    // SVG places text by its baseline, so the added 9 and 10 move digit and text down to the
    // disc's middle.
    return `<circle cx="664" cy="${y}" r="24" fill="${disc}"/>
      <text x="664" y="${y + 9}" font-size="24" text-anchor="middle" fill="${digit}">${index + 1}</text>
      <text x="708" y="${y + 10}" font-size="30" fill="${ink}">${text}</text>`;
  });
  // Texts go into the markup unescaped, so they must not hold "&" or "<". Drawing starts at x =
  // 640, clear of the photo, which covers 0 to 560.
  const slide = `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="720" font-family="Noto Sans CJK SC, sans-serif">
    <rect width="1280" height="720" fill="#f8f8f7"/>
    <text x="640" y="220" font-size="52" font-weight="600" fill="#1a1a19">${title}</text>${rows.join('')}</svg>`;
  // By default sharp fills the given size and crops what sticks out, so a photo of any shape
  // covers the left side.
  const photo = await sharp(join(projectRoot, 'service/pictures', `${picture}.webp`))
    .resize(560, 720)
    .toBuffer();
  return sharp(Buffer.from(slide))
    .composite([{ input: photo, left: 0, top: 0 }])
    .png()
    .toBuffer();
}

const folder = join(projectRoot, 'pages/public/tutorials');
/**
 * At 1/3 frame a second each slide lasts three seconds, and fps=5 repeats it as 15 frames. yuv420p
 * is what common players can decode, and faststart puts the index first, so that playback can
 * begin before the whole file has arrived. The string is split at spaces, so no argument may
 * contain one.
 */
const encoding =
  '-v error -y -f image2pipe -framerate 1/3 -i - -vf fps=5,format=yuv420p -crf 26 -movflags +faststart';

mkdirSync(folder, { recursive: true });
for (const tutorial of tutorials) {
  // Promise.all keeps the order of the steps, whichever slide is done first, and FFmpeg shows the
  // pictures in the order they are piped.
  const slides = await Promise.all(tutorial.steps.map((_, step) => drawSlide(tutorial, step)));
  execFileSync('ffmpeg', [...encoding.split(' '), join(folder, `${tutorial.file}.mp4`)], {
    input: Buffer.concat(slides),
  });
}
