/*
 * Builds product copy from templates, with no randomness, so the same request gives the same text.
 * A buyer's comment is a single body; other requests get titles, numbered selling points, topics
 * and picture suggestions.
 */
import { text } from '../http/read';

const buyerComment = (product: string, scene: string): string =>
  [
    `${product}的实物和图片看着很接近😊，颜色柔和，细节也耐看。`,
    `这几张是在${scene}随手拍的📷，没有特意找角度，自然光下的样子就很舒服✨。`,
    '整体线条简洁，和身边常用的东西放在一起不突兀🌿，换个地方摆也容易搭配。',
    '近处和远处各拍了一张，方便大家看清表面的质感和大小比例👀。',
    '每个人的喜好不一样，建议先对照详情页确认尺寸和颜色📏，再挑适合自己的那一款。',
    '喜欢这种清爽风格的朋友，可以点开大图慢慢看💛。',
  ].join('');

/** Stands in for the language model: fixed sentences around the words of the request. */
export function writeCopy(request: Record<string, unknown>) {
  const product = text(request.product_name, request.category);
  const scene = text(request.usage_scene, '日常生活里');
  // The lists stay in the reply though empty, so that both kinds of copy have the same fields.
  if (request.content_type === 'buyer_show_comment') {
    const body = buyerComment(product, scene);
    return { title_options: [], body, topics: [], image_text_suggestions: [], risk_warnings: [] };
  }
  const audience = text(request.target_audience, '喜欢简单好物的人');
  // Splits at line breaks and Chinese commas or semicolons, and drops blanks: "轻便、 耐用" gives two
  // points, numbered 1 and 2 in the body.
  const points = text(request.selling_points)
    .split(/[\n，、；]/)
    .map((point) => point.trim())
    .filter(Boolean);
  const opening =
    request.platform === 'douyin' ? `先别划走，看看这款${product}。` : `最近很想分享这款${product}。`;
  // Without selling points or an offer their parts are empty strings, which the filter removes
  // before joining, so no blank paragraphs appear. The Set drops a topic that occurs twice, as
  // when the category is missing and the product takes its place.
  return {
    title_options: [
      `${product}，越看越顺眼的日常好物`,
      `写给${audience}：${product}怎么选`,
      `${product}细节实拍`,
    ],
    body: [
      `${opening}它适合${audience}，用在${scene}正合适。`,
      points.map((point, place) => `${place + 1}. ${point}`).join('\n'),
      text(request.offer),
      '想看哪个细节，评论区告诉我。',
    ]
      .filter(Boolean)
      .join('\n\n'),
    topics: [...new Set([product, text(request.category, product), '好物分享', '日常种草'])],
    image_text_suggestions: [
      `封面：${product}全貌，配一句主标题`,
      `第 2 页：${points[0] ?? '材质与做工'}的近景`,
      `第 3 页：${scene}的使用画面`,
    ],
    risk_warnings: ['发布前请确认价格、活动和商品参数与店铺一致'],
  };
}
