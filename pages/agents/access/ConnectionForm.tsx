import { FolderPlus } from 'lucide-react';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { onFirstClick } from '../../ui/onFirstClick';
import styles from './AgentAccessPage.module.css';
import { type AccessState, type AgentAccess, hasLocalScope } from './createAgentAccess';
import { FeatureChoices } from './FeatureChoices';

const EXPIRY_DAYS = [1, 7, 30, 90, 365];

export function ConnectionForm({ access, state }: { access: AgentAccess; state: AccessState }) {
  const { capabilities, scopes, expiresDays } = state;
  const disabled = state.busy !== '';
  const isClosed = disabled || state.loading || !capabilities?.available;
  const maxDays = capabilities?.limits.max_expires_days ?? 365;
  // A value above the limit stays listed until another is picked, so that the field shows what would be sent.
  const expiryOptions = EXPIRY_DAYS.filter((days) => days <= maxDays || days === expiresDays).map((days) => ({
    value: String(days),
    label: `${days} 天`,
    disabled: days > maxDays,
  }));
  const budget = (
    field: 'totalBudget' | 'imageBudget' | 'videoBudget',
    label: string,
    placeholder?: string,
  ) => (
    <LabeledInputField
      label={label}
      placeholder={placeholder}
      inputMode="decimal"
      align="end"
      disabled={disabled}
      value={state[field]}
      onChange={(text) => access.edit({ [field]: text })}
    />
  );

  return (
    <section className={styles.form} aria-label="创建连接">
      <div className={styles.fields}>
        <h2>创建连接</h2>
        <div className={styles.columns}>
          <LabeledInputField
            label="连接名称"
            placeholder="例如：我的创作助手"
            maxLength={80}
            align="end"
            disabled={disabled}
            value={state.name}
            onChange={(name) => access.edit({ name })}
          />
          {budget('totalBudget', '点数预算')}
          <LabeledSelectField
            label="有效期"
            options={expiryOptions}
            disabled={disabled}
            value={String(expiresDays)}
            onChange={(days) => access.edit({ expiresDays: Number(days) })}
          />
        </div>
        <p className={styles.note}>
          {capabilities?.wallet_mode === 'shared'
            ? '当前共用账号点数；可分别限制图片和视频预算。'
            : '按账号当前可用点数结算。'}
          {' 总预算和分类预算同时生效。'}
        </p>
        <div className={styles.columns}>
          {budget('imageBudget', '图片预算（可选）', '不单独限制')}
          {budget('videoBudget', '视频预算（可选）', '不单独限制')}
          <fieldset className={styles.row} aria-label="业务范围" disabled={disabled}>
            <span className={styles.note}>业务范围</span>
            {(capabilities?.business_modes ?? ['domestic']).map((mode) => (
              <Checkbox
                key={mode}
                checked={state.modes.includes(mode)}
                onChange={(isOn) => access.toggle('modes', mode, isOn)}
              >
                {mode === 'domestic' ? '国内电商' : '跨境电商'}
              </Checkbox>
            ))}
          </fieldset>
        </div>
        <fieldset className={styles.group} disabled={isClosed}>
          <legend>
            功能权限 <span className={styles.note}>· 仅开放选中的功能</span>
          </legend>
          <FeatureChoices access={access} state={state} />
        </fieldset>
        {hasLocalScope(state) && (
          <fieldset className={styles.group}>
            <legend>允许读写的本机目录</legend>
            <p className={styles.note}>
              涉及文件读写的操作只使用勾选目录。选择资产库所在目录后，助手才能管理其中的素材。
            </p>
            <div className={styles.row}>
              {state.directories.map(({ id, name }) => (
                <Checkbox
                  key={id}
                  disabled={disabled}
                  checked={state.directoryIds.includes(id)}
                  onChange={(isOn) => access.toggle('directoryIds', id, isOn)}
                >
                  {name}
                </Checkbox>
              ))}
              <Button size="small" icon={FolderPlus} disabled={disabled} onClick={access.addGrantDirectory}>
                选择目录
              </Button>
            </div>
          </fieldset>
        )}
      </div>
      <div className={styles.footer}>
        <p>
          已选择 <b>{scopes.length}</b> 个功能。授权可随时撤销，已经开始的任务仍会继续处理。
        </p>
        <Button
          look={state.created ? 'plain' : 'strong'}
          busy={state.busy === 'create'}
          disabled={isClosed || scopes.length === 0}
          // A second connection would discard the configuration of the first, which is shown only once.
          onClick={onFirstClick(access.createConnection)}
        >
          创建连接
        </Button>
      </div>
    </section>
  );
}
