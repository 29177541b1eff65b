import { OutputDirectoryField } from '../../../forms/OutputDirectoryField';
import { PaidButton } from '../../../forms/price/PaidButton';
import { PendingRequestsLine } from '../../../tasks/cards/PendingRequestsLine';
import { ComposerPage } from '../../../ui/ComposerPage';
import { HiddenHeading } from '../../../ui/HiddenHeading';
import { WalletContext } from '../../../ui/RechargeLink';
import { WaitWhileWriting } from '../../../ui/WaitWhileWriting';
import { batchMaterialLabel, batchModeLabel, batchOutputCount, batchTaskLabel } from '../BatchKind';
import { type BatchPageOptions, useBatchPage } from '../useBatchPage';
import { BatchCompletionDialog } from './BatchCompletionDialog';
import { BatchMaterials } from './BatchMaterials';
import styles from './BatchPage.module.css';
import { BatchParameters } from './BatchParameters';
import { BatchTaskTable } from './BatchTaskTable';
import { BatchVideoScriptPanel } from './BatchVideoScriptPanel';

/** Many detail pages or videos in one run: photos times templates, or one video for each script. */
export function BatchPage(options: BatchPageOptions) {
  const { businessMode } = options;
  const page = useBatchPage(options);
  const { form, table } = page;
  const { kind, draft } = form;
  const isKindFixed = options.fixedTaskType !== undefined;
  const isDomesticVideo = kind === 'video' && businessMode === 'domestic';

  return (
    <WalletContext value={kind === 'video' ? 'video' : 'image'}>
      <ComposerPage
        label="批量参数"
        composer={<BatchParameters page={page} isKindFixed={isKindFixed} />}
        foot={
          <div className={styles.start}>
            <OutputDirectoryField
              page="batch"
              businessMode={businessMode}
              name="batch_output_dir_输出目录"
              value={draft.outputDir}
              onValueChange={(outputDir) => page.changeDraft({ outputDir })}
            />
            <PaidButton
              label={page.startLabel}
              price={page.price}
              message={page.message}
              offer={page.offer}
              missing={page.missing}
              disabled={page.obstacle}
              busy={page.isBusy}
              busyText={page.busyLabel}
              onPress={page.start}
            >
              <PendingRequestsLine pending={page.pending} onCancel={page.cancelUnsent} />
            </PaidButton>
          </div>
        }
      >
        <HiddenHeading>{isDomesticVideo ? '国内视频批量' : batchModeLabel(kind, businessMode)}</HiddenHeading>
        <BatchMaterials page={page} isKindFixed={isKindFixed} />
        {kind === 'video' && <BatchVideoScriptPanel draft={draft} onChange={page.changeDraft} />}
        <BatchTaskTable
          rows={table.rows}
          materialLabel={batchMaterialLabel[kind]}
          taskLabel={batchTaskLabel(kind, businessMode)}
          outputCount={batchOutputCount[kind]}
        />
        {table.notice && (
          <WaitWhileWriting>
            <BatchCompletionDialog
              notice={table.notice}
              businessMode={businessMode}
              onClose={table.closeNotice}
            />
          </WaitWhileWriting>
        )}
      </ComposerPage>
    </WalletContext>
  );
}
