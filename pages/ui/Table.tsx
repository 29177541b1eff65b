import { Fragment, type ReactNode } from 'react';
import { classNames } from './classNames';
import styles from './Table.module.css';

export interface TableColumn {
  label: string;
  /** In pixels; columns without one share the rest. */
  width?: number;
  /** Numbers and actions stand at the right. */
  align?: 'start' | 'end';
}

export interface TableRow {
  key: string;
  cells: readonly ReactNode[];
  /** For the mouse; one of the cells needs a button for the keyboard. */
  onClick?: () => void;
  /** Shown in a full-width well under the row. */
  expansion?: ReactNode;
}

interface TableProps {
  /** Names the table for screen readers. */
  label: string;
  columns: readonly TableColumn[];
  rows: readonly TableRow[];
  /** Said in place of the rows when there are none. */
  empty: ReactNode;
  /** Rows with a picture are higher. */
  pictures?: boolean;
  /** Below this width the table scrolls sideways. */
  minWidth?: number;
  /** The column that stays in view while it does. */
  pinned?: 'first' | 'last';
  /** Takes the height that its flex column leaves, and scrolls its rows under the head. */
  fills?: boolean;
}

export function Table({
  label,
  columns,
  rows,
  empty,
  pictures = false,
  minWidth,
  pinned,
  fills = false,
}: TableProps) {
  return (
    <div
      className={classNames(styles.frame, fills && styles.fills)}
      // What scrolls must be within reach of the keyboard.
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
          {rows.map((row) => (
            <Fragment key={row.key}>
              <tr onClick={row.onClick} data-expanded={row.expansion ? '' : undefined}>
                {columns.map((column, index) => (
                  <td key={column.label} className={column.align === 'end' ? styles.end : undefined}>
                    {row.cells[index]}
                  </td>
                ))}
              </tr>
              {row.expansion && (
                <tr className={styles.expansion}>
                  <td colSpan={columns.length}>{row.expansion}</td>
                </tr>
              )}
            </Fragment>
          ))}
          {rows.length === 0 && (
            <tr className={styles.empty}>
              <td colSpan={columns.length}>{empty}</td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}
