import { useState } from 'react';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { StatusChip } from '../../ui/StatusChip';
import { Table, type TableColumn } from '../../ui/Table';
import styles from './SubaccountManager.module.css';
import { SubaccountMessage } from './SubaccountMessage';
import type { Subaccounts } from './Subaccounts';
import type { Subaccount } from './subaccountsFromResponse';

export function SubaccountTable({
  subaccounts,
  mayManage,
}: {
  subaccounts: Subaccounts;
  mayManage: boolean;
}) {
  const { rows, editing, refreshing, loadError } = useSelector(subaccounts);

  /** Why a row can't be changed, where the row itself doesn't show it. */
  const obstacle = (row: Subaccount, withoutId: string): string | boolean => {
    if (!mayManage) return '当前账号无权编辑子账号';
    return row.id ? row.inactive : withoutId;
  };

  const columns: TableColumn<Subaccount>[] = [
    {
      label: '子账号',
      cell: ({ name, login, permissionsText }) => (
        <div className={styles.name}>
          <span>{name}</span>
          <small>
            {login} · {permissionsText}
          </small>
        </div>
      ),
    },
    { label: '总额度', width: 110, align: 'end', cell: ({ totalLimitText }) => totalLimitText },
    { label: '已用', width: 110, align: 'end', cell: ({ usedText }) => usedText },
    { label: '剩余', width: 110, align: 'end', cell: ({ remainingText }) => remainingText },
    { label: '状态', width: 120, align: 'end', cell: ({ status }) => <StatusChip bare {...status} /> },
    {
      label: '操作',
      width: 136,
      align: 'end',
      cell: (row) => (
        <div className={styles.rowActions}>
          <Button
            look="quiet"
            size="small"
            aria-label={`编辑 ${row.name}`}
            aria-expanded={editing === row.key}
            disabled={obstacle(row, '暂无法编辑该子账号，请刷新后重试')}
            onClick={() => subaccounts.toggleEditing(row.key)}
          >
            编辑
          </Button>
          <Button
            look="quiet"
            size="small"
            danger
            aria-label={`删除 ${row.name}`}
            disabled={obstacle(row, '暂无法删除该子账号，请刷新后重试')}
            onClick={() => subaccounts.askToDelete(row)}
          >
            删除
          </Button>
        </div>
      ),
    },
  ];

  const empty = loadError.text ? '未能读取子账号列表' : '暂无子账号';
  return (
    <Table
      label="子账号"
      pictures
      columns={columns}
      rows={rows}
      keyOf={({ key }) => key}
      expansion={(row) =>
        editing === row.key && !row.inactive && <TotalLimitForm subaccounts={subaccounts} row={row} />
      }
      empty={refreshing ? '正在读取…' : empty}
    />
  );
}

function TotalLimitForm({ subaccounts, row }: { subaccounts: Subaccounts; row: Subaccount }) {
  const [limit, setLimit] = useState(row.totalLimitValue);
  const place = `edit ${row.key}` as const;
  const saving = useSelector(subaccounts, ({ running }) => running === place);
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        void subaccounts.saveTotalLimit(row, limit);
      }}
    >
      <div className={styles.limit}>
        <LabeledInputField
          label="总额度"
          name="edit_total_point_limit"
          placeholder="总额度，留空表示不限制"
          inputMode="decimal"
          align="end"
          autoFocus
          readOnly={saving}
          value={limit}
          onChange={setLimit}
        />
        <Button type="submit" busy={saving} busyText="保存中">
          保存
        </Button>
        <Button look="quiet" onClick={() => subaccounts.toggleEditing(row.key)}>
          取消
        </Button>
      </div>
      <SubaccountMessage subaccounts={subaccounts} place={place} />
    </form>
  );
}
