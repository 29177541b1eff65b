import { OutputDirectoryField } from '../../../forms/OutputDirectoryField';
import { PendingRequestsLine } from '../../../tasks/cards/PendingRequestsLine';
import { Button } from '../../../ui/Button';
import { ComposerPage } from '../../../ui/ComposerPage';
import { HiddenHeading } from '../../../ui/HiddenHeading';
import { StatusLine } from '../../../ui/StatusLine';
import { batchModeLabel, batchOutputCount, batchTaskLabel } from '../BatchKind';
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
  const { form, table, runner, message } = page;
  const { kind, draft } = form;
  const isKindFixed = options.fixedTaskType !== undefined;
  const isDomesticVideo = kind === 'video' && businessMode === 'domestic';

  return (
    <ComposerPage
      label="批量参数"
      composer={<BatchParameters page={page} isKindFixed={isKindFixed} />}
      foot={
        <div className={styles.start}>
          <PendingRequestsLine pending={runner.pending} onCancel={() => void runner.cancelPending()} />
          {message.text && <StatusLine message={message} />}
          <OutputDirectoryField
            page="batch"
            businessMode={businessMode}
            name="batch_output_dir_输出目录"
            value={draft.outputDir}
            onValueChange={(outputDir) => page.changeDraft({ outputDir })}
          />
          <Button
            look="strong"
            size="large"
            wide
            disabled={page.obstacle}
            busy={page.isBusy}
            busyText={page.busyLabel}
            onClick={page.start}
          >
            {page.startLabel}
          </Button>
        </div>
      }
    >
      <HiddenHeading>{isDomesticVideo ? '国内视频批量' : batchModeLabel(kind, businessMode)}</HiddenHeading>
      <BatchMaterials page={page} isKindFixed={isKindFixed} />
      {kind === 'video' && <BatchVideoScriptPanel draft={draft} onChange={page.changeDraft} />}
      <BatchTaskTable
        rows={table.rows}
        showsFiles={kind === 'detail'}
        taskLabel={batchTaskLabel(kind, businessMode)}
        outputCount={batchOutputCount[kind]}
      />
      {table.noticeText && (
        <BatchCompletionDialog
          message={table.noticeText}
          outputDir={draft.outputDir}
          onClose={table.closeNotice}
        />
      )}
    </ComposerPage>
  );
}
