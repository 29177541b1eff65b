import { withFileFailure } from '../../contracts/errors/safeUserMessage';
import { systemDialogs } from '../../desktop/system/dialogs/systemDialogs';

let isReported = false;

/** Shows the first error in a dialog: a client started from the desktop has no terminal. */
export async function reportFailedStart(error: unknown): Promise<void> {
  console.error(error);
  if (isReported) return;
  isReported = true;
  const detail = withFileFailure(error instanceof Error ? error.message : String(error));
  const words = { title: 'Orvanta 无法启动', message: '请按以下原因处理后重新打开：', detail };
  await systemDialogs.message({ kind: 'error', ...words }).catch(() => {});
  process.exit(1);
}
