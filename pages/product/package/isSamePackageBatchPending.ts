import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { recordText } from '../../../contracts/values/fieldText';
import { recordsIn } from '../../../contracts/values/records';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { type PackageOrder, productDisplayName } from './PackageForm';
import { buildPackageChildTasks, groupByPackage, isOfStep } from './packageTasks';

const withSlashes = (path: string): string => path.replaceAll('\\', '/').replace(/\/$/, '');
const urlOf = (reference: unknown): string => recordText(reference, ['url']);
const quoteText = (task?: GenerationTask): string =>
  JSON.stringify(buildGenerationV2Body(task?.regenerateRequest?.payload, 'quote'));

/** Whether the form, with the stored uploads, would make exactly these requests again. */
function isSameBatch(order: PackageOrder, batchId: string, records: readonly GenerationTask[]): boolean {
  const position = ({ id }: GenerationTask) => Number.parseInt(id.slice(batchId.length + 1), 10);
  const packages = groupByPackage(records.toSorted((a, b) => position(a) - position(b)));
  const products = packages.map(([outputDir, [first]]) => {
    const { image_refs, product_image_ref } = first?.regenerateRequest?.payload ?? {};
    const { packageProductId: id = '', packageProductName: name = '' } = first?.details ?? {};
    return { id, name, outputDir, url: urlOf(recordsIn(image_refs)[0] ?? product_image_ref) };
  });
  const sku = records.find(isOfStep('sku_images'));
  const skuReferenceUrls = recordsIn(sku?.regenerateRequest?.payload.reference_image_refs).map(urlOf);
  const isSameInput =
    JSON.stringify(products.map(({ name }) => name)) ===
      JSON.stringify(order.products.map(productDisplayName)) &&
    products.every(({ outputDir }) =>
      withSlashes(outputDir).startsWith(`${withSlashes(order.outputRoot)}/`),
    ) &&
    (!sku || skuReferenceUrls.length === order.sku_images.referenceFiles.length);
  if (!isSameInput) return false;
  try {
    const rebuilt = buildPackageChildTasks(order, { batchId, createdAt: '', products, skuReferenceUrls });
    const isStored = (task: GenerationTask) =>
      quoteText(task) === quoteText(records.find(({ id }) => id === task.id));
    return rebuilt.length === records.length && rebuilt.every(isStored);
  } catch {
    return false;
  }
}

/** Journal entries of earlier versions have no draft fingerprint, so their requests are rebuilt and compared. */
export function isSamePackageBatchPending(
  order: PackageOrder,
  journal: readonly GenerationTask[],
  stored: readonly GenerationTask[],
): boolean {
  const unmarked = journal.filter(({ details }) => !details?.packageDraftKey);
  const records = [...new Map([...stored, ...journal].map((task) => [task.id, task])).values()];
  return [...new Set(unmarked.map(({ generationBatchId = '' }) => generationBatchId))].some((batchId) =>
    isSameBatch(
      order,
      batchId,
      records.filter(({ generationBatchId }) => generationBatchId === batchId),
    ),
  );
}
