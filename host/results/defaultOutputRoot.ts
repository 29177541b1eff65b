import { join } from 'node:path';
import type { HostContext } from '../bridge/HostContext';

/** Where results go as long as the user has chosen no folder. */
export function defaultOutputRoot({ desktop }: Pick<HostContext, 'desktop'>): string {
  for (const name of ['pictures', 'documents', 'downloads'] as const) {
    try {
      const folder = desktop.folders.path(name);
      if (folder) return join(folder, 'Orvanta');
    } catch {
      // The next one will do.
    }
  }
  throw new Error('无法确定用户输出目录，请在设置中重新选择保存目录');
}
