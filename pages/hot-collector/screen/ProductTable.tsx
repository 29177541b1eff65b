import { ArrowDown, ArrowUp, ArrowUpRight, ChevronsUpDown } from 'lucide-react';
import { type FocusEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import { openExternalLink } from '../../api/openExternalLink';
import { classNames } from '../../ui/classNames';
import table from '../../ui/Table.module.css';
import { formatCollectorTime } from '../records/collectorTime';
import { firstOnListLabel, type HotProduct } from '../records/HotProduct';
import { displayNumberRange, displayPriceRange } from '../records/numberRanges';
import type { CollectorProps, RemovingProps } from './CollectorProps';
import { httpUrlOrEmpty } from './httpUrlOrEmpty';
import styles from './ProductTable.module.css';

interface Column {
  title: string;
  sortKey: string;
  width?: number;
  numeric?: boolean;
  cell: (product: HotProduct) => ReactNode;
}

const titleOf = (product: HotProduct): string => product.title || '未命名商品';

const columns: Column[] = [
  { title: '商品', sortKey: 'title', cell: (product) => <TitleCell product={product} /> },
  { title: '排名', sortKey: 'rank', width: 66, numeric: true, cell: ({ rank }) => rank && <b>{rank}</b> },
  { title: '店铺', sortKey: 'shop_name', width: 100, cell: (product) => product.shopName },
  {
    title: '价格带',
    sortKey: 'price_range',
    width: 100,
    numeric: true,
    cell: (product) => displayPriceRange(product.priceRange),
  },
  {
    title: '成交金额',
    sortKey: 'gmv_range',
    width: 126,
    numeric: true,
    cell: (product) => displayNumberRange(product.gmvRange),
  },
  {
    title: '销量',
    sortKey: 'sales_range',
    width: 112,
    numeric: true,
    cell: (product) => displayNumberRange(product.salesRange),
  },
  { title: '类目', sortKey: 'category', width: 72, cell: (product) => product.category },
  { title: '榜单', sortKey: 'rank_type', width: 84, cell: (product) => product.rankType },
  {
    title: '首次',
    sortKey: 'first_on_list',
    width: 72,
    cell: ({ firstOnList }) => (
      <span className={firstOnList ? styles.first : undefined}>{firstOnListLabel(firstOnList)}</span>
    ),
  },
  {
    title: '采集时间',
    sortKey: 'captured_at',
    width: 96,
    cell: (product) => formatCollectorTime(product.capturedAt),
  },
];

export function ProductTable({ collector, state, onRemove }: RemovingProps) {
  const frame = useRef<HTMLDivElement>(null);
  const firstId = state.products[0]?.id;
  // Another page or order starts at the top; a refresh or deletion keeps the position.
  useLayoutEffect(() => {
    if (firstId && frame.current) frame.current.scrollTop = 0;
  }, [firstId]);

  const askToDelete = (product: HotProduct) =>
    onRemove({
      question: '确定要删除这条本地爆款商品记录吗？',
      consequence: `「${titleOf(product)}」只从本机删除，云端数据不受影响。`,
      confirmLabel: '确认删除',
      run: () => collector.deleteProductRecord(product),
    });

  return (
    <div ref={frame} className={classNames(table.frame, styles.frame)}>
      <table className={classNames(table.table, styles.table)} aria-label="爆款商品">
        <thead>
          <tr>
            {columns.map((column) => (
              <SortableHeader key={column.sortKey} column={column} collector={collector} state={state} />
            ))}
            <th scope="col" className={table.end} style={{ width: 92 }}>
              操作
            </th>
          </tr>
        </thead>
        <tbody>
          {state.products.map((product) => (
            <tr
              key={product.id}
              className={product.id === state.drawerProduct?.id ? styles.shown : undefined}
            >
              {columns.map(({ sortKey, numeric, cell }) => (
                <td key={sortKey} className={numeric ? table.end : undefined}>
                  {cell(product) || '-'}
                </td>
              ))}
              <td className={table.end}>
                <button
                  type="button"
                  aria-label={`查看 ${titleOf(product)}`}
                  onClick={() => collector.showInDrawer(product)}
                >
                  查看
                </button>
                <button
                  type="button"
                  aria-label={`删除 ${titleOf(product)}`}
                  className={styles.remove}
                  onClick={() => askToDelete(product)}
                >
                  删除
                </button>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/** The browser leaves a heading where it is when a fixed column covers it only in part. */
function uncover({ currentTarget: heading }: FocusEvent): void {
  if (heading.matches(':focus-visible')) heading.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

const orders = {
  asc: { Icon: ArrowUp, word: '升', ariaSort: 'ascending' },
  desc: { Icon: ArrowDown, word: '降', ariaSort: 'descending' },
  none: { Icon: ChevronsUpDown, word: '', ariaSort: undefined },
} as const;

function SortableHeader({ column, collector, state: { filter } }: CollectorProps & { column: Column }) {
  const order = filter.sortOrder === 'asc' ? orders.asc : orders.desc;
  const { Icon, word, ariaSort } = filter.sortBy === column.sortKey ? order : orders.none;
  return (
    <th
      scope="col"
      aria-sort={ariaSort}
      className={column.numeric ? table.end : undefined}
      style={{ width: column.width }}
    >
      <button type="button" onFocus={uncover} onClick={() => collector.toggleSort(column.sortKey)}>
        {column.title}
        <Icon aria-hidden />
        {word}
      </button>
    </th>
  );
}

function TitleCell({ product }: { product: HotProduct }) {
  const title = titleOf(product);
  const url = httpUrlOrEmpty(product.productUrl);
  return (
    <>
      <span className={styles.title} title={title}>
        {title}
      </span>
      <button type="button" disabled={!url} onClick={() => openExternalLink(url).catch(() => {})}>
        打开商品链接
        <ArrowUpRight aria-hidden />
      </button>
    </>
  );
}
