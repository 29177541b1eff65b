import { expect, test } from 'vitest';
import { formatCollectorTime } from './collectorTime';
import { exportFileName, hotProductsCsv, hotProductsJson } from './exportContent';
import { parseHotProduct } from './HotProduct';
import { displayPriceRange, normalizeNumberRange } from './numberRanges';
import { sortHotProducts } from './sortHotProducts';

test.each([
  ['1.2万', '12000'],
  ['7.5千至1.5万元', '7500 - 15000'],
  ['10w-20w', '100000-200000'],
  ['10-20万', '10-200000'],
  ['¥1,299.00', '1299.00'],
  ['1亿+', '100000000+'],
])('the range %s reads as %s', (text, plain) => expect(normalizeNumberRange(text)).toBe(plain));

test.each([
  ['1000000 - 2500000', '¥100万-250万'],
  ['7500-15000', '¥7500-1.5万'],
  ['59-89', '¥59-89'],
  ['面议', '面议'],
])('the price range %s is shown as %s', (range, shown) => expect(displayPriceRange(range)).toBe(shown));

test.each([
  ['', '-'],
  ['昨天 1', '昨天 1'],
  ['2024-05-01 09:05:03', '2024/5/1 09:05:03'],
])('the time "%s" is shown as "%s"', (text, shown) => expect(formatCollectorTime(text)).toBe(shown));

test('aliases are matched loosely and in their own order', () => {
  const data = {
    商品标题: '乙',
    Title: '甲',
    id: '',
    'Shop-Name': null,
    店铺: '青禾',
    排名: '第12名',
    isFirst: 'Y',
  };
  expect(parseHotProduct({ data }, 4)).toMatchObject({
    id: 'product-5',
    title: '甲',
    shopName: '青禾',
    rank: '12',
    firstOnList: true,
  });
});

test.each([
  ['rank', 'desc', ['9', '10', '9'], [1, 0, 2]],
  ['gmv_range', 'asc', ['1万-2万', '7500-1万'], [1, 0]],
  ['shop_name', 'asc', ['张', '阿', '李'], [1, 2, 0]],
  ['captured_at', 'desc', ['2024-05-01T10:00:00+08:00', '2024-05-01T03:00:00Z'], [1, 0]],
])('sorting by %s %s', (key, order, values, positions) => {
  const products = values.map((value, id) => parseHotProduct({ id, [key]: value }, id));
  expect(sortHotProducts(products, key, order).map(({ id }) => Number(id))).toEqual(positions);
});

test('a CSV cell is one quoted line and never a formula; JSON keeps the text', () => {
  const title = '=大号\r\n"杯"';
  const products = [parseHotProduct({ id: 1, title }, 0)];
  const [header, ...lines] = hotProductsCsv(products).split('\r\n');
  expect(header).toMatch(/^\uFEFF"ID","批次ID",.*"采集时间"$/);
  expect(lines).toEqual([`"1","","","'=大号 ""杯""",${'"",'.repeat(9)}"'-",""`]);
  expect(JSON.parse(hotProductsJson(products))).toMatchObject([
    { title, first_on_list: '-', raw: { id: 1 } },
  ]);
  expect(exportFileName('csv', new Date('2024-05-01T10:03:04+08:00'))).toBe(
    'hot-products-20240501020304.csv',
  );
});
