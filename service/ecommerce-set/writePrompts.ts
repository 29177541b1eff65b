/*
 * Writes the items of an analysis from the request alone, with no randomness or stored state, so
 * each poll of a task yields the same prompts.
 */
import { isRecord, text } from '../http/read';

/**
 * Each text continues a sentence that the product's token begins. The list wraps round, so a
 * seventh prompt uses the first scene again.
 */
const SCENES = [
  '立在米白色石膏圆台正中，平视中景，商品约占画面一半。清晨窗光从左后方照入，墙面留下斜长的光斑，上方留白放标题',
  '置于雾蓝色台面偏左，四周散落几颗珍珠，略微俯拍。柔和顶光配两侧辅光，阴影落向右下，右侧留出一栏写卖点',
  '的材质与接缝用微距特写呈现，长焦浅景深。侧逆光勾出边缘，背景虚化成暖灰色，下方留出两行说明文字',
  '放在原木窗台上，旁边是亚麻布和一枝绿叶，四十五度机位。午后自然光带出叶影，视线从商品移向左上角的标题',
  '与外包装前后错落摆在陶土色台阶上，低机位全景。主光在右前方，轮廓光分开背景，底部留出行动号召的位置',
  '居中悬浮在浅绿色拱门前，正面平视，前景有虚化的水滴。均匀柔光，倒影清晰，两侧对称排出三处文字区域',
];

export const recordsOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

/** One prompt for each target of an analysis. It names the product, and every other one also a reference. */
export function writePrompts(request: Record<string, unknown>) {
  const assets = recordsOf(request.assets);
  const product = text(assets.find(({ role }) => role === 'product')?.token);
  const others = assets.map(({ token }) => text(token)).filter((token) => token !== product);
  const targets = recordsOf(request.target_items);
  return Array.from({ length: Number(request.image_count) }, (_, place) => {
    const target = targets[place] ?? {};
    // With two other assets, places 0, 2 and 4 take others 0, 1 and 0. With none, the remainder by
    // zero is NaN, the lookup gives undefined and the prompt names the product alone.
    const reference = place % 2 === 0 ? others[(place / 2) % others.length] : undefined;
    const mood = reference ? `光线与色调沿用${reference}。` : '';
    return {
      index: place + 1,
      image_type: text(target.image_type, `套图 ${place + 1}`),
      ratio: text(target.ratio, '1:1'),
      references: reference ? [product, reference] : [product],
      prompt: `${product}${SCENES[place % SCENES.length]}。${mood}`,
      negative_prompt: '变形，多余的文字，水印',
    };
  });
}
