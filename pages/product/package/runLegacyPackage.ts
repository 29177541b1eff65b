import { failureMessage } from '../../../contracts/errors/failureMessage';
import { joinPath } from '../../api/outputFolders';
import {
  type LegacyPageRequest,
  type LegacyPageSubmission,
  submitLegacyPageRequest,
} from '../../tasks/legacy/legacyPageRequest';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  pageTasks,
  storedTask,
  upsertGenerationTask,
  writeTogether,
} from '../../tasks/records/generationTaskStore';
import { whileOrdered } from '../../tasks/records/orderedPictures';
import { asRecorded } from '../../tasks/records/recordMessage';
import { isAt } from '../../tasks/records/requestStage';
import { isOpenRequest } from '../layout/isOpenRequest';
import type { SkuImageApi } from '../sku/skuImageRequest';
import type { PackageOrder } from './PackageForm';
import type { PackageProgress } from './PackageProgress';
import type { PackagePicture } from './packagePictures';
import { packageRequest } from './packageRequests';
import { PACKAGE_STEP_LABELS } from './packageSteps';
import { isUploading } from './packageTasks';
import { type NewPackageRequest, startPackages } from './startPackages';

const words: LegacyPageRequest['words'] = { noResultYet: '服务端未返回图片结果' };

/**
 * Sends all requests of all products at once, each with its step's model. No failure stops another request. Resolves when
 * the service has answered; the log says how it goes on.
 */
export async function runLegacyPackage(
  api: SkuImageApi,
  order: PackageOrder,
  pictures: readonly PackagePicture[],
  progress: Pick<PackageProgress, 'begin' | 'log'>,
): Promise<LegacyPageOutcome[]> {
  const press = startPackages(api, order, pictures);
  progress.begin();
  const isSome = (requests: readonly NewPackageRequest[], test: (task: GenerationTask) => boolean) => () =>
    requests.some(({ id }) => {
      const task = storedTask(id);
      return task !== undefined && test(task);
    });

  function submit(request: NewPackageRequest, folder: string): LegacyPageSubmission {
    const task = press.task(request, folder);
    // The route doesn't depend on the photos.
    const { submitMethod } = packageRequest(order, request, task.id, { product: '', references: [] });
    const submission = submitLegacyPageRequest({
      api,
      task,
      submitMethod,
      words,
      async prepare(say) {
        const { payload } = await press.request(request);
        say({ status: '提交中', progress: 40, message: '正在提交任务' });
        return payload;
      },
    });
    void logEach(request, task.title ?? '', submission);
    return submission;
  }

  async function logEach(request: NewPackageRequest, title: string, submission: LegacyPageSubmission) {
    if ((await submission.answered).step === 'accepted')
      progress.log(
        `商品 ${request.place}：正在执行${PACKAGE_STEP_LABELS[request.step]}`,
        'working',
        isSome([request], (stored) => isAt(stored, 'running', 'saving')),
      );
    const { step, message } = await submission.ended;
    if (step === 'saved') progress.log(`${title}：已保存`, 'success', () => false);
    else if (step === 'failed') progress.log(`${title}失败：${message}`, 'error');
    else if (step !== 'left')
      progress.log(`${title}：${message}`, 'warning', isSome([request], isOpenRequest));
  }

  async function runProduct(requests: readonly NewPackageRequest[]): Promise<LegacyPageSubmission[]> {
    const [first] = requests;
    if (!first) return [];
    const keys = requests.map(({ key }) => key);
    // Until the folder is there, nothing else tells that the pictures are being made.
    return whileOrdered(['product_package', order.businessMode], keys, async () => {
      try {
        const folder = await press.folderOf(first);
        if (!press.isCurrent()) return [];
        progress.log(
          `商品 ${first.place}/${order.products.length}：${first.name} 正在上传商品图`,
          'working',
          isSome(requests, isUploading),
        );
        return writeTogether(() => requests.map((request) => submit(request, folder)));
      } catch (error) {
        const failure = failureMessage(error);
        if (!press.isCurrent()) return [];
        progress.log(`商品 ${first.place} 准备输出目录失败：${failure.text}`, 'error');
        const folder = joinPath(order.outputRoot, press.folderName(first));
        const ending = { status: '提交失败', progress: 100, chargedPoints: '0', outputDir: '' } as const;
        for (const request of requests)
          upsertGenerationTask({ ...press.task(request, folder), ...ending, ...asRecorded(failure) });
        const outcome = Promise.resolve({ step: 'failed', message: failure.text } as const);
        return requests.map(() => ({ answered: outcome, ended: outcome }));
      }
    });
  }

  function logEnd(outcomes: readonly LegacyPageOutcome[]): void {
    if (!press.isCurrent()) return;
    const saved = outcomes.filter(({ step }) => step === 'saved').length;
    const failed = outcomes.filter(({ step }) => step === 'failed').length;
    const open = outcomes.length - saved - failed;
    // Without room for its record, a request has no card that could say why it failed.
    const unstored = outcomes.find(({ reason }) => reason === 'storage');
    const notes = [
      failed > 0 && `${failed} 个任务失败${failed < outcomes.length ? '，其余任务已继续执行' : ''}`,
      open > 0 && `${open} 个任务正在恢复连接，结果会自动保存，请勿重复生成`,
      unstored?.message,
    ].filter(Boolean);
    const isOpen = () => pageTasks('product_package', order.businessMode).some(isOpenRequest);
    if (notes.length === 0) progress.log('一键商品素材包已完成', 'success', () => !isOpen());
    else
      progress.log(
        `素材包有 ${notes.join('；')}`,
        failed > 0 ? 'error' : 'warning',
        open > 0 ? isOpen : undefined,
      );
  }

  const products = order.products.map((item) => press.requests.filter((request) => request.item === item));
  const submissions = (await Promise.all(products.map(runProduct))).flat();
  void Promise.all(submissions.map(({ ended }) => ended)).then(logEnd);
  return Promise.all(submissions.map(({ answered }) => answered));
}
