import { useId } from 'react';
import { useSelector } from '../../base/useSelector';
import { useMissingField } from '../../forms/useMissingField';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { Dialog } from '../../ui/Dialog';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { PasswordField } from '../../ui/PasswordField';
import { StatusLine } from '../../ui/StatusLine';
import { subaccountPermissionOptions } from './permissionSummary';
import styles from './SubaccountManager.module.css';
import { SubaccountMessage } from './SubaccountMessage';
import type { SubaccountDraft, Subaccounts } from './Subaccounts';

/** The draft lives in the store, so closing the dialog loses nothing. */
export function CreateSubaccountDialog({
  subaccounts,
  onClose,
}: {
  subaccounts: Subaccounts;
  onClose: () => void;
}) {
  const formId = useId();
  const { draft, running } = useSelector(subaccounts);
  const field = (name: Exclude<keyof SubaccountDraft, 'permissions'>) => ({
    'data-field': name,
    value: draft[name],
    onChange: (text: string) => subaccounts.changeDraft({ [name]: text }),
  });
  const missing = draft.username.trim() ? (draft.password ? '' : 'password') : 'username';
  const { button, told, tell } = useMissingField(
    missing ? { text: '请填写登录账号和初始密码', field: missing } : undefined,
  );
  const limit = { inputMode: 'decimal', align: 'end' } as const;
  const grant = (key: string, granted: boolean) =>
    subaccounts.changeDraft({
      permissions: granted ? [...draft.permissions, key] : draft.permissions.filter((other) => other !== key),
    });

  return (
    <Dialog
      title="创建子账号"
      closeLabel="关闭创建子账号"
      width={560}
      onClose={onClose}
      footer={
        <Button
          ref={button}
          look="strong"
          type="submit"
          form={formId}
          busy={running === 'create'}
          busyText="创建中"
        >
          创建子账号
        </Button>
      }
    >
      <form
        id={formId}
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          if (!tell()) void subaccounts.create();
        }}
      >
        <div className={styles.fields}>
          <LabeledInputField label="子账号名称" {...field('name')} />
          <LabeledInputField label="登录账号 / 手机号" {...field('username')} />
          <LabeledInputField label="绑定手机号（选填）" {...field('phone')} />
          <PasswordField label="初始密码" autoComplete="new-password" {...field('password')} />
        </div>
        <div className={styles.fields}>
          <LabeledInputField label="单日上限（选填）" {...limit} {...field('dailyLimit')} />
          <LabeledInputField label="单次上限（选填）" {...limit} {...field('singleTaskLimit')} />
          <LabeledInputField label="总额度，留空表示不限制" {...limit} {...field('totalLimit')} />
        </div>
        <fieldset className={styles.permissions} aria-label="使用权限">
          {subaccountPermissionOptions.map(({ value, label }) => (
            <Checkbox
              key={value}
              name="sub_permissions"
              value={value}
              checked={draft.permissions.includes(value)}
              onChange={(granted) => grant(value, granted)}
            >
              {label}
            </Checkbox>
          ))}
        </fieldset>
      </form>
      {told ? (
        <StatusLine message={told.text} tone="warning" />
      ) : (
        <SubaccountMessage subaccounts={subaccounts} place="create" />
      )}
    </Dialog>
  );
}
