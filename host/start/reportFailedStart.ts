import { withFileFailure } from '../../contracts/errors/safeUserMessage';
import { systemDialogs } from '../../desktop/system/dialogs/systemDialogs';

let isReported = false;

/** Shows the first error in a dialog: a client started from the desktop has no terminal. */
export async function reportFailedStart(error: unknown): Promise<void> {
  console.error(error);
  if (isReported) return;
  isReported = true;
  const words = {
    title: 'Orvanta 无法启动',
    message: '请按以下原因处理后重新打开：',
    detail: causeOf(error),
  };
  await systemDialogs.message({ kind: 'error', ...words }).catch(() => {});
  process.exit(1);
}

/** With the file that can't be used, for the user to free it. */
function causeOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { message, path = '' }: NodeJS.ErrnoException = error;
  const cause = withFileFailure(message);
  return cause.includes(path) ? cause : `${cause}\n${path}`;
}
