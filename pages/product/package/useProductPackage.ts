import { useEffect, useMemo, useRef, useState } from 'react';
import { selectFolder } from '../../api/selectFolder';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { useSelector } from '../../base/useSelector';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import { planOrder } from '../../tasks/generation-v2/planOrder';
import { useGenerationV2Workflow } from '../../tasks/generation-v2/useGenerationV2Workflow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage, pageHistory, pageTasks } from '../../tasks/records/generationTaskStore';
import { useTasks } from '../../tasks/records/useTasks';
import { replayTask } from '../../tasks/replay/replayTask';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { useHandler } from '../../ui/useHandler';
import { usePaidPress } from '../layout/usePaidPress';
import type { ProductPageProps } from '../ProductPageProps';
import { SKU_MAX_REFERENCES } from '../sku/skuPresets';
import {
  beginPackageGeneration,
  continuePackages,
  type PackageRunners,
  preparePackageResult,
} from './beginPackageGeneration';
import {
  emptyPackageForm,
  type PackageForm,
  type PackageOrder,
  type PackageProductItem,
  packageSkuQuantities,
  productItemsFromFiles,
  selectedSteps,
} from './PackageForm';
import { previewRow, storedPackageRows } from './PackageProductRow';
import { PackageProgress } from './PackageProgress';
import { packageWorkflow } from './packageJournals';
import { createPictureList, nextPackagePress, packageOrders } from './packagePictures';
import { keepLegacyReports, rewritePackageReports } from './packageReports';
import { packageStatus } from './packageStatus';
import { PACKAGE_STEP_ORDER, type PackageStep } from './packageSteps';
import { folderWithin, isOfStep } from './packageTasks';
import { runLegacyPackage } from './runLegacyPackage';

function missingField(form: PackageForm): Missing | undefined {
  if (form.products.length === 0) return { text: '请至少上传一张商品图', field: 'photos' };
  if (selectedSteps(form).length === 0) return { text: '请至少勾选一个生成内容', field: 'contents' };
  return form.sku_images.enabled && packageSkuQuantities(form).length === 0
    ? { text: '请至少选择一个 SKU 数量' }
    : undefined;
}

/** The form of the package page, its four step runners and its two engines. */
export function useProductPackage({ businessMode, apiClient, session }: ProductPageProps) {
  const [form, setForm] = useState<PackageForm>(emptyPackageForm);
  const [outputRoot, setOutputRoot] = useToolOutputDir('product_package', businessMode);
  const [lastRoot, setLastRoot] = useState('');
  const [selected, setSelected] = useState<{ task: GenerationTask; images: string[] } | null>(null);
  const [progress] = useState(() => new PackageProgress());
  const { message, log } = useSelector(progress);
  const [isPressed, press] = usePaidPress();

  const draftRevisionRef = useRef(0);
  const shared = { apiClient, session, businessMode, draftRevisionRef, prepareResult: preparePackageResult };
  const optionsOf = (step: PackageStep) => ({ ...shared, pendingWorkflow: packageWorkflow(step) });
  const runners: PackageRunners = {
    main_images: useGenerationV2Workflow(optionsOf('main_images')),
    white_bg: useGenerationV2Workflow(optionsOf('white_bg')),
    detail_images: useGenerationV2Workflow(optionsOf('detail_images')),
    sku_images: useGenerationV2Workflow(optionsOf('sku_images')),
  };
  const isOwn = isOfPage('product_package', businessMode);
  const records = useTasks((all) => all.filter(isOwn));
  useEffect(() => keepLegacyReports(businessMode, progress.showReportFailure), [businessMode, progress]);

  const {
    products,
    engine,
    main_images: main,
    white_bg: white,
    detail_images: detail,
    sku_images: sku,
  } = form;
  const picturesOf = useMemo(
    () =>
      createPictureList({
        businessMode,
        engine,
        main_images: main,
        white_bg: white,
        detail_images: detail,
        sku_images: sku,
      }),
    [businessMode, engine, main, white, detail, sku],
  );
  const pictures = useMemo(() => products.flatMap(picturesOf), [products, picturesOf]);
  const { main_images, white_bg, detail_images, sku_images } = runners;
  const journals = [main_images, white_bg, detail_images, sku_images].map(({ pending }) => pending);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the journals are listed one by one
  const plan = useMemo(() => {
    const keys = pictures.map(({ key }) => key);
    const history = pageHistory('product_package', businessMode, records);
    return planOrder(keys, journals.flat(), history, products.length === 0);
  }, [pictures, products, businessMode, records, ...journals]);
  const rows = useMemo(() => {
    const hasPackage = (item: PackageProductItem) =>
      plan.pictures.some(
        ({ task }, index) => task?.details?.packageRootDir && pictures[index]?.item === item,
      );
    const previews = form.products.filter((item) => !hasPackage(item)).map((item) => previewRow(form, item));
    return [...previews, ...storedPackageRows(records)];
  }, [form, pictures, plan, records]);

  const isV2 = form.engine === 'image_gpt_2_5';
  const steps = selectedSteps(form);
  const unavailable = steps.map((step) => runners[step].capability).find(({ available }) => !available);
  const runnerOf = (task: GenerationTask) =>
    runners[PACKAGE_STEP_ORDER.find((step) => isOfStep(step)(task)) ?? 'main_images'];

  function edit(change: (form: PackageForm) => PackageForm): void {
    for (const runner of Object.values(runners)) runner.invalidateQuote();
    progress.forgetRefusal();
    setForm(change);
  }

  function changeStep<Step extends PackageStep>(step: Step, changes: Partial<PackageForm[Step]>): void {
    edit((current) => ({ ...current, [step]: { ...current[step], ...changes } }));
  }

  const { left } = plan;
  const hasLeft = left.length > 0;
  const price = usePrice(apiClient, packageOrders({ ...form, businessMode }, { pictures, plan }), { left });

  async function runV2(order: PackageOrder): Promise<void> {
    const onPriced = () => progress.show('整包请求已准备好，正在提交生成');
    progress.begin();
    if (hasLeft) await continuePackages(runners, left, onPriced);
    else await beginPackageGeneration({ api: apiClient, runners, onPriced }, order, { pictures, plan });
    progress.tell('');
    setLastRoot(order.outputRoot);
  }

  async function runLegacy(order: PackageOrder): Promise<void> {
    setLastRoot(order.outputRoot);
    await runLegacyPackage(apiClient, order, { pictures, plan }, progress);
  }

  return {
    form,
    outputRoot,
    runners,
    isV2,
    isBusy: isPressed || Object.values(runners).some(({ busy }) => busy),
    /** Why Vessa 3.5 can't make the selected steps; empty when it can. */
    v2Obstacle: unavailable?.message ?? (steps.length === 0 ? '请至少勾选一个生成内容' : ''),
    price,
    missing: hasLeft ? undefined : missingField(form),
    /** The answer to what the user did last. */
    message,
    /** How the page's requests stand. */
    status: packageStatus(log, records),
    log,
    rows,
    next: nextPackagePress({ pictures, plan }, records),
    hasHistory: records.length > 0,
    selectedTaskId: selected?.task.id,
    edit,
    changeStep,
    addProducts(files: readonly File[]) {
      const added = productItemsFromFiles(acceptedImageFiles(files));
      progress.tell(added.length > 0 ? '' : '请上传 JPG、PNG 或 WEBP 商品图', 'warning');
      if (added.length > 0) edit((current) => ({ ...current, products: [...current.products, ...added] }));
    },
    clearProducts() {
      edit((current) => ({ ...current, products: [] }));
      progress.tell('');
    },
    /** Without a place the files are appended; with one, the first of them replaces the reference there. */
    addReferences(files: readonly File[], place?: number) {
      const { referenceFiles } = form.sku_images;
      const room = place === undefined ? SKU_MAX_REFERENCES - referenceFiles.length : 1;
      const added = acceptedImageFiles(files).slice(0, room);
      progress.tell(added.length > 0 ? '' : '请上传 JPG、PNG 或 WEBP 风格参考图', 'warning');
      if (added.length > 0)
        changeStep('sku_images', {
          referenceFiles: referenceFiles.toSpliced(place ?? referenceFiles.length, 1, ...added),
        });
    },
    async chooseRoot() {
      const isCurrent = makeScopeGuard();
      const folder = await selectFolder(outputRoot);
      if (!folder || !isCurrent()) return;
      edit((current) => current);
      setOutputRoot(folder);
    },
    openRoot: () => void orvanta.openPath(lastRoot || outputRoot).catch(() => {}),
    start() {
      const order = { ...form, businessMode, outputRoot, operator: session.actor_user_name || '' };
      void press(() => (isV2 || hasLeft ? runV2(order) : runLegacy(order)).catch(progress.showRefusal));
    },
    cancelUnsent(step: PackageStep) {
      progress.tell('');
      void runners[step].cancelPending();
    },
    async saveReports() {
      try {
        const tasks = pageTasks('product_package', businessMode);
        progress.tell(await rewritePackageReports(tasks), 'success');
      } catch (error) {
        progress.showFailure(error);
      }
    },
    saveSelected() {
      if (!selected) return;
      const runner = runnerOf(selected.task);
      runner.selectTask(selected.task, selected.images);
      void runner.saveSelected(folderWithin(outputRoot, selected.task));
    },
    restore: useHandler((task: GenerationTask, images: string[]) => setSelected({ task, images })),
    regenerate: useHandler((task: GenerationTask) => replayTask(task, apiClient, session)),
  };
}

export type ProductPackage = ReturnType<typeof useProductPackage>;
