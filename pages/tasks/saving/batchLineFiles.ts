import { safeFolderName } from '../../../contracts/values/safeFilePart';
import type { GenerationTask } from '../records/GenerationTask';

/**
 * File names of batch lines, also for a copy in another folder. Their titles hold the template and the product:
 * "夏季模板 / 鞋子".
 */
export function batchLineFiles({
  page,
  workspace,
  title = '',
  resultFiles,
}: GenerationTask): GenerationTask['resultFiles'] {
  if (resultFiles || page !== 'batch' || !/详情页|视频/.test(workspace) || !title.trim()) return resultFiles;
  const [template = '', ...rest] = title.split('/').map((part) => part.trim());
  const product = safeFolderName(rest.filter(Boolean).join(' / ') || template, '任务结果');
  return { baseName: product, subDirs: [safeFolderName(template, workspace), product] };
}
