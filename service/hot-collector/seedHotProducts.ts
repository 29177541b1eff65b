/*
 * Fills a library with two sample rankings by sending each through accept as a client's chunk, so
 * ids, categories and duplicates are handled as for captured data. Title, shop, category and price
 * come from the seed; the other figures follow from its position.
 */
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import { projectRoot } from '../projectRoot';
import type { Account } from '../state/Accounts';
import type { ServiceState } from '../state/ServiceState';
import type { HotProducts } from './HotProducts';

type Seed = [picture: string, title: string, shop: string, category: string, price: string];

/**
 * The picture name serves as product address, file name and source file, so it must be unique
 * within a ranking, or accept counts the second row as a duplicate.
 */
const rankings: Record<string, Seed[]> = {
  商品热销榜: [
    ['tumbler', '柠檬黄大容量吸管随行杯 带手柄 900ml', '示例杯壶店', '杯壶', '¥59-89'],
    [
      'lamp',
      '蘑菇台灯卧室床头氛围灯 三档调光暖光护眼 充电款 宿舍书桌小夜灯',
      '示例灯具馆',
      '家居',
      '¥79-129',
    ],
    ['mug', '墨绿釉陶瓷马克杯 办公室咖啡杯 380ml', '示例陶瓷工坊', '杯壶', '¥29-45'],
    ['beach-steel', '316 不锈钢运动保温杯 户外提环款', '示例户外店', '杯壶', '¥69-99'],
    ['w-pot', '家用陶瓷茶壶 一壶四杯礼盒装', '示例陶瓷工坊', '杯壶', '¥128-168'],
    ['phones', '头戴式降噪耳机 长续航可折叠', '示例数码店', '数码配件', '¥199-299'],
  ],
  新品飙升榜: [
    ['pearls', '珍珠光感精华液 补水保湿 30ml', '示例美妆店', '美妆护肤', '¥139-199'],
    ['coat', '双面羊毛大衣 中长款通勤外套', '示例女装店', '女装', '¥599-899'],
    ['w-knit', '宽松圆领针织衫 秋冬打底毛衣', '示例女装店', '女装', '¥89-139'],
    ['jar', '修护面霜 滋润不黏腻 50g', '示例美妆店', '美妆护肤', '¥99-159'],
    ['tube', '氨基酸洁面乳 温和清洁 120g', '示例美妆店', '美妆护肤', '¥35-68'],
    ['stack-flask', '轻量随身保温杯 防漏杯盖 450ml', '示例杯壶店', '杯壶', '¥49-79'],
  ],
};
/**
 * This list and the next are read by position and need an entry for each of the six seeds; the
 * conversion rates wrap round after three.
 */
const turnover = ['100万-250万', '75万-100万', '50万-75万', '25万-50万', '10万-25万', '5万-7.5万'];
const sales = ['1万-2.5万', '7500-1万', '5000-7500', '2500-5000', '1000-2500', '500-1000'];
const conversion = ['5%-7.5%', '7.5%-10%', '2.5%-5%'];

/** Two rankings, as if another computer had captured them. */
export function seedHotProducts(library: HotProducts, { clock, files }: ServiceState, owner: Account): void {
  // Batch 0 is dated 2 hours before now and batch 1 is 13.5 hours back. Rows 0 and 3 are first on
  // the list in batch 0, rows 1 and 4 in batch 1.
  Object.entries(rankings).forEach(([rankType, seeds], batch) => {
    library.accept({
      client_batch_id: `seed_batch_${batch + 1}`,
      batch_time: new Date(clock.now() - (2 + batch * 11.5) * 3_600_000).toISOString(),
      platform: 'douyin_ecommerce',
      rank_type: rankType,
      products: seeds.map(([picture, title, shop, category, price], index) => ({
        rank: index + 1,
        title,
        product_url: `https://shop.example.com/item/${picture}`,
        image_url: files.promiseFile(owner, {
          name: `${picture}.webp`,
          // Only a callback is handed over: seeding is synchronous and does not wait for the copy.
          write: (path) => copyFile(join(projectRoot(), 'service/pictures', `${picture}.webp`), path),
        }),
        shop_name: shop,
        category,
        price_range: price,
        gmv_range: turnover[index],
        sales_range: sales[index],
        conversion_rate: conversion[index % conversion.length],
        first_on_list: index % 3 === batch,
      })),
    });
  });
}
