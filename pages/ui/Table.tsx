import { Fragment, type ReactNode } from 'react';
import { classNames } from './classNames';
import styles from './Table.module.css';
import { useGrowingList } from './useGrowingList';

export interface TableColumn<Row> {
  label: string;
  /** In pixels, or as a CSS length; columns without one share the rest. */
  width?: number | string;
  /** `end` for numbers and actions. */
  align?: 'start' | 'end';
  cell: (row: Row) => ReactNode;
}

interface TableProps<Row> {
  /** The accessible name. */
  label: string;
  columns: readonly TableColumn<Row>[];
  rows: readonly Row[];
  /** Left out where a row is known by its place. */
  keyOf?: (row: Row) => string;
  /** For the mouse. One of the cells needs a button for the keyboard. */
  onRowClick?: (row: Row) => void;
  /** Shown in a full-width well under the row. */
  expansion?: (row: Row) => ReactNode;
  /** Shown if there are no rows. */
  empty: ReactNode;
  /** Rows with a picture are higher. */
  pictures?: boolean;
  /** Below this width the table scrolls sideways. */
  minWidth?: number;
  /** The column that stays visible meanwhile. */
  pinned?: 'first' | 'last';
  /** Fills the remaining height of a flex column and scrolls its rows under the header. */
  fills?: boolean;
}

export function Table<Row>({
  label,
  columns,
  rows,
  keyOf,
  onRowClick,
  expansion,
  empty,
  pictures = false,
  minWidth,
  pinned,
  fills = false,
}: TableProps<Row>) {
  const { shown, end } = useGrowingList(rows);
  return (
    <div
      className={classNames(styles.frame, fills && styles.fills)}
      // A scrolling region must be focusable, so that the keyboard can scroll it.
      {...(minWidth && { role: 'region', 'aria-label': label, tabIndex: 0 })}
    >
      <table
        className={classNames(styles.table, pictures && styles.pictures, pinned && styles[pinned])}
        style={{ minWidth }}
        aria-label={label}
      >
        <colgroup>
          {columns.map((column) => (
            <col key={column.label} style={{ width: column.width }} />
          ))}
        </colgroup>
        <thead>
          <tr>
            {columns.map((column) => (
              <th key={column.label} scope="col" className={column.align === 'end' ? styles.end : undefined}>
                {column.label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {shown.map((row, index) => {
            const well = expansion?.(row);
            return (
              <Fragment key={keyOf?.(row) ?? index}>
                <tr onClick={onRowClick && (() => onRowClick(row))} data-expanded={well ? '' : undefined}>
                  {columns.map(({ label, align, cell }) => (
                    <td key={label} className={align === 'end' ? styles.end : undefined}>
                      {cell(row)}
                    </td>
                  ))}
                </tr>
                {well && (
                  <tr className={styles.expansion}>
                    <td colSpan={columns.length}>{well}</td>
                  </tr>
                )}
              </Fragment>
            );
          })}
          {rows.length === 0 && (
            <tr className={styles.empty}>
              <td colSpan={columns.length}>{empty}</td>
            </tr>
          )}
        </tbody>
      </table>
      {end}
    </div>
  );
}
