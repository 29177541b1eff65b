import { FolderOpen } from 'lucide-react';
import { memo } from 'react';
import { isUnsent } from '../../../tasks/generation-v2/PendingImageRequest';
import { isAt } from '../../../tasks/records/requestStage';
import { Button } from '../../../ui/Button';
import { Collapsible } from '../../../ui/Collapsible';
import { classNames } from '../../../ui/classNames';
import { FolderPath } from '../../../ui/FolderPath';
import { RechargeLink } from '../../../ui/RechargeLink';
import { SectionHeader } from '../../../ui/SectionHeader';
import { StatusChip } from '../../../ui/StatusChip';
import { StatusLine } from '../../../ui/StatusLine';
import { Table, type TableColumn } from '../../../ui/Table';
import type { Tone } from '../../../ui/Tone';
import fields from '../../layout/fields.module.css';
import { selectedSteps } from '../PackageForm';
import type { PackageCell, PackageProductRow } from '../PackageProductRow';
import { PACKAGE_STEP_LABELS, PACKAGE_STEP_ORDER, type PackageStep } from '../packageSteps';
import type { ProductPackage } from '../useProductPackage';
import styles from './PackageRunPanel.module.css';

const CELL_STATES: Record<PackageCell['state'], [word: string, tone: Tone]> = {
  waiting: ['等待中', 'neutral'],
  uploading: ['上传中', 'working'],
  submitting: ['提交中', 'working'],
  unsent: ['准备生成', 'neutral'],
  generating: ['生成中', 'working'],
  recovering: ['待恢复', 'warning'],
  saving: ['保存中', 'working'],
  done: ['已完成', 'success'],
  unsaved: ['保存失败', 'error'],
  failed: ['失败', 'error'],
  cancelled: ['已取消生成', 'neutral'],
};

const MatrixCell = memo(function MatrixCell({ cell }: { cell?: PackageCell }) {
  const [word, tone] = cell ? CELL_STATES[cell.state] : (['未启用', 'neutral'] as const);
  return (
    <div className={styles.cell}>
      <StatusChip label={word} tone={tone} bare={tone !== 'error'} />
      {cell?.detail && (
        <p className={fields.note}>
          {cell.detail} <RechargeLink reason={cell.reason} />
        </p>
      )}
    </div>
  );
});

const COLUMNS: TableColumn<PackageProductRow>[] = [
  {
    label: '商品',
    cell: ({ name, fileName }) => (
      <div className={classNames(styles.cell, styles.product)} title={name}>
        <p>{name}</p>
        <p className={fields.note}>{fileName}</p>
      </div>
    ),
  },
  ...PACKAGE_STEP_ORDER.map((step) => ({
    label: PACKAGE_STEP_LABELS[step],
    cell: ({ cells }: PackageProductRow) => <MatrixCell cell={cells[step]} />,
  })),
  {
    label: '输出目录',
    width: '16%',
    cell: ({ outputDir }) =>
      outputDir ? (
        <span className={styles.folder} title={outputDir}>
          {outputDir.split(/[\\/]/).at(-1)}
        </span>
      ) : (
        '-'
      ),
  },
];

export function PackageRunPanel({ page }: { page: ProductPackage }) {
  const { form, next } = page;
  const labels = selectedSteps(form).map((step) => PACKAGE_STEP_LABELS[step]);
  return (
    <>
      <div className={fields.spread}>
        <SectionHeader title="执行" subtitle="按当前商品列表和参数并行生成。" />
        <div className={fields.row}>
          <Button onClick={page.chooseRoot}>选择输出目录</Button>
          <Button icon={FolderOpen} onClick={page.openRoot}>
            打开根目录
          </Button>
        </div>
      </div>
      <div className={fields.stack}>
        <div className={fields.row}>
          <span className={fields.note}>输出根目录</span>
          <FolderPath path={page.outputRoot} placeholder="请选择保存目录" />
        </div>
        <ul className={styles.facts}>
          <li>商品 {form.products.length} 张</li>
          <li>启用步骤：{labels.join('、') || '未选择'}</li>
          <li>预计 {next.fileCount} 个文件</li>
        </ul>
      </div>
      <div className={fields.stack}>
        <p className={fields.heading}>
          <b>商品进度矩阵</b>
          <span className={fields.note}>每个商品会创建独立素材包文件夹，失败项会保留原因。</span>
        </p>
        <div className={styles.matrix}>
          <Table
            label="商品进度矩阵"
            pinned="first"
            columns={COLUMNS}
            rows={page.rows}
            keyOf={({ id }) => id}
            empty="请先上传商品图"
            minWidth={640}
          />
        </div>
      </div>
    </>
  );
}

const MAX_LOG_LINES = 80;

/** Open during a run; its results matter more afterwards. */
export function PackageLog({ page: { log, isRunning } }: { page: ProductPackage }) {
  if (log.length === 0) return null;
  return (
    <Collapsible key={String(isRunning)} title="当前日志" defaultOpen={isRunning}>
      <ol className={styles.log}>
        {log.slice(0, MAX_LOG_LINES).map(({ id, time, message }) => (
          <li key={id}>{`${time}  ${message.text}`}</li>
        ))}
      </ol>
    </Collapsible>
  );
}

/** The open Vessa 3.5 requests of each step, and what its runner last said. */
export function PackagePending({ page }: { page: ProductPackage }) {
  const { runners } = page;
  // The matrix says what has been saved, and what has never arrived.
  const openOf = (step: PackageStep) => runners[step].pending.filter((entry) => !isAt(entry, 'missing'));
  const steps = PACKAGE_STEP_ORDER.filter((step) => {
    const { message } = runners[step];
    return openOf(step).length > 0 || (message.text && message.tone !== 'success');
  });
  if (steps.length === 0) return null;
  const hasUnsent = !page.isBusy && steps.some((step) => openOf(step).some(isUnsent));
  return (
    <div className={fields.stack}>
      <SectionHeader title="任务处理中" />
      <ul className={styles.pending}>
        {steps.map((step) => {
          const [pending, { message }] = [openOf(step), runners[step]];
          const word = pending.every(isUnsent) ? '待提交' : '处理中';
          const facts = [pending.length > 0 && `${pending.length} 个${word}`, message.text].filter(Boolean);
          return (
            <li key={step} className={fields.spread}>
              {PACKAGE_STEP_LABELS[step]}：{facts.join(' · ')} <RechargeLink reason={message.reason} />
              {pending.some(isUnsent) && (
                <Button size="small" onClick={() => page.cancelUnsent(step)}>
                  取消未提交请求
                </Button>
              )}
            </li>
          );
        })}
      </ul>
      {hasUnsent && (
        <StatusLine
          message={{ text: '部分任务尚未提交；可取消未提交的请求。', tone: 'warning', isAnnounced: true }}
        />
      )}
    </div>
  );
}
