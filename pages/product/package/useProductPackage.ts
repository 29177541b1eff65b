import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { selectFolder } from '../../api/selectFolder';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { useSelector } from '../../base/useSelector';
import { type BatchForm, PictureBatch } from '../../forms/batch/PictureBatch';
import { useUnfinishedOrder } from '../../forms/batch/useUnfinishedOrder';
import { readBatchDraft, writeBatchDraft } from '../../forms/formDrafts';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import { useGenerationV2Workflow } from '../../tasks/generation-v2/useGenerationV2Workflow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage, pageTasks } from '../../tasks/records/generationTaskStore';
import { storedFile } from '../../tasks/records/requestKey';
import { useTasks } from '../../tasks/records/useTasks';
import { replayTask } from '../../tasks/replay/replayTask';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { type Message, noMessage } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import type { ProductPageProps } from '../ProductPageProps';
import { SKU_MAX_REFERENCES } from '../sku/skuPresets';
import { joinRunners, outdatedOrder, type PackageRunners } from './joinRunners';
import {
  emptyPackageForm,
  type PackageEngine,
  type PackageForm,
  packageSkuQuantities,
  productItemsFromFiles,
  selectedSteps,
  withEngine,
} from './PackageForm';
import { asSending, previewRow, storedPackageRows } from './PackageProductRow';
import { PackageProgress } from './PackageProgress';
import { packageWorkflow } from './packageJournals';
import { createPictureList, nextPackagePress, type PackagePicture, packageOrders } from './packagePictures';
import { keepLegacyReports, rewritePackageReports } from './packageReports';
import { packageRefusal, packageRoutes } from './packageRoutes';
import { packageStatus } from './packageStatus';
import { PACKAGE_STEP_ORDER, PACKAGE_UNDER_WAY, type PackageStep } from './packageSteps';
import { folderWithin, isOfStep, isUnderWay } from './packageTasks';
import { preparePackageResult } from './preparePackageResult';
import {
  earlierNames,
  firstPackageSettings,
  lacksReferences,
  packageParts,
  REFERENCES_MISSING,
  type StoredPackageForm,
  storedPackageForm,
  storedPictureKeys,
  withNames,
  withStoredForm,
} from './storedPackageForm';

function missingField(form: PackageForm): Missing | undefined {
  if (form.products.length === 0) return { text: '请至少上传一张商品图', field: 'photos' };
  if (selectedSteps(form).length === 0) return { text: '请至少勾选一个生成内容', field: 'contents' };
  return form.sku_images.enabled && packageSkuQuantities(form).length === 0
    ? { text: '请至少选择一个 SKU 数量' }
    : undefined;
}

/** The form of the package page, its four step runners and its two engines. */
export function useProductPackage({ businessMode, apiClient, session }: ProductPageProps) {
  const [form, setForm] = useState(() =>
    withStoredForm(emptyPackageForm, {
      ...firstPackageSettings,
      ...readBatchDraft(businessMode, 'product_package'),
    }),
  );
  const [outputRoot, setOutputRoot] = useToolOutputDir('product_package', businessMode);
  const [lastRoot, setLastRoot] = useState('');
  const [selected, setSelected] = useState<{ task: GenerationTask; images: string[] } | null>(null);
  const [progress] = useState(() => new PackageProgress());
  const { log } = useSelector(progress);
  const batch = useMemo(
    () => new PictureBatch<PackagePicture>(apiClient, 'product_package', businessMode, PACKAGE_UNDER_WAY),
    [apiClient, businessMode],
  );
  const { pressed, message } = useSelector(batch);
  useEffect(() => batch.start(), [batch]);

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
  useEffect(() => {
    let failure: unknown;
    return keepLegacyReports(businessMode, (error) => {
      failure = error;
      if (error) batch.tell(failureMessage(error), () => failure === error);
    });
  }, [businessMode, batch]);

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
  const photos = JSON.stringify(products.map(({ file }) => storedFile(file)));
  const settings = useMemo(() => storedPackageForm(form), [form]);
  const { remember, offer, continued } = useUnfinishedOrder({
    place: ['product_package', businessMode],
    first: firstPackageSettings,
    settings,
    keysWith: useCallback(
      (stored: StoredPackageForm) => storedPictureKeys(JSON.parse(photos), stored, businessMode),
      [photos, businessMode],
    ),
    // Restored settings leave the products the names that they have now.
    savedWith: (stored) =>
      storedPictureKeys(JSON.parse(photos), { ...stored, names: settings.names }, businessMode),
    parts: packageParts,
    takeOver: (stored) => edit((current) => withStoredForm(current, stored)),
    unit: '项',
  });
  const journals = Object.values(runners).map(({ pending }) => pending);
  const filled: BatchForm<PackagePicture> = useMemo(
    () => ({
      sources: pictures,
      keys: pictures.map(({ key }) => key),
      isEmpty: products.length === 0,
      isV2: engine === 'image_gpt_2_5',
      // Each request has a folder of its own.
      outputDir: '',
    }),
    [pictures, products, engine],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the journals are listed one by one
  const shown = useMemo(
    () => batch.read(filled, journals.flat(), records).next,
    [batch, filled, records, ...journals],
  );
  const plan = pressed ?? shown;
  const isBusy = pressed !== null || Object.values(runners).some(({ busy }) => busy);
  const rows = useMemo(() => {
    const previews = form.products.flatMap((item) => {
      const own = pictures.flatMap((picture, index) =>
        picture.item === item ? { step: picture.step, ...shown.pictures[index] } : [],
      );
      if (own.some(({ task }) => task?.details?.packageRootDir)) return [];
      const missing = own.filter(({ repeating }) => repeating !== 'made').map(({ step }) => step);
      return previewRow(form, item, missing);
    });
    const stored = storedPackageRows(records);
    return [...previews, ...(isBusy ? stored.map(asSending) : stored)];
  }, [form, pictures, shown, records, isBusy]);

  const { isV2 } = filled;
  const steps = selectedSteps(form);
  const unavailable = steps.map((step) => runners[step].capability).find(({ available }) => !available);
  const runnerOf = (task: GenerationTask) =>
    runners[PACKAGE_STEP_ORDER.find((step) => isOfStep(step)(task)) ?? 'main_images'];

  function edit(change: (form: PackageForm) => PackageForm): void {
    for (const runner of Object.values(runners)) runner.invalidateQuote();
    batch.formChanged();
    setForm(change);
  }

  function changeStep<Step extends PackageStep>(step: Step, changes: Partial<PackageForm[Step]>): void {
    edit((current) => ({ ...current, [step]: { ...current[step], ...changes } }));
  }

  /** Only what the user enters outlasts a sign-in: an order's settings come back with its photos. */
  function enterTexts<Step extends PackageStep>(step: Step, texts: Partial<PackageForm[Step]>): void {
    const entered = Object.entries(texts).map(([field, text]) => [`${step}.${field}`, text]);
    const earlier = readBatchDraft(businessMode, 'product_package');
    writeBatchDraft(businessMode, 'product_package', { ...earlier, ...Object.fromEntries(entered) });
    changeStep(step, texts);
  }

  const { left } = plan;
  const hasLeft = left.length > 0;
  const price = usePrice(apiClient, packageOrders({ ...form, businessMode }, { pictures, plan }), { left });

  function addProducts(files: readonly File[]): void {
    const added = productItemsFromFiles(acceptedImageFiles(files));
    if (added.length === 0) {
      batch.tell({ text: '请上传 JPG、PNG 或 WEBP 商品图', tone: 'warning' });
      return;
    }
    const names = earlierNames(added, businessMode);
    edit((current) => {
      const earlier = current.products;
      const named = withNames([...earlier, ...added], names).slice(earlier.length);
      return { ...current, products: [...earlier, ...named] };
    });
  }

  function showSending(sending: Promise<unknown>): void {
    let isSending = true;
    void sending.finally(() => {
      isSending = false;
    });
    const message: Message = { text: '整包请求已准备好，正在提交生成', tone: 'working', isAnnounced: true };
    batch.tell(message, () => isSending);
  }

  return {
    form,
    outputRoot,
    runners,
    isV2,
    isBusy,
    /** Why Vessa 3.5 can't make the selected steps; empty when it can. */
    v2Obstacle: unavailable?.message ?? (steps.length === 0 ? '请至少勾选一个生成内容' : ''),
    price,
    offer,
    missing: hasLeft ? undefined : missingField(form),
    /** The answer to what the user did last. */
    message: message.text
      ? message
      : (outdatedOrder(runners) ??
        (continued && lacksReferences(form, continued) ? REFERENCES_MISSING : noMessage)),
    /** How the page's requests stand. */
    status: packageStatus(log, records),
    log,
    rows,
    next: nextPackagePress({ pictures, plan }, records),
    isRunning: records.some(isUnderWay),
    hasHistory: records.length > 0,
    selectedTaskId: selected?.task.id,
    edit,
    changeEngine(engine: PackageEngine) {
      edit((current) => withEngine(current, engine));
    },
    changeStep,
    enterTexts,
    addProducts,
    clearProducts() {
      edit((current) => ({ ...current, products: [] }));
    },
    /** Without a place the files are appended; with one, the first of them replaces the reference there. */
    addReferences(files: readonly File[], place?: number) {
      const { referenceFiles } = form.sku_images;
      const room = place === undefined ? SKU_MAX_REFERENCES - referenceFiles.length : 1;
      const added = acceptedImageFiles(files).slice(0, room);
      if (added.length === 0) batch.tell({ text: '请上传 JPG、PNG 或 WEBP 风格参考图', tone: 'warning' });
      else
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
      setLastRoot(outputRoot);
      void batch.press(
        { ...filled, refusal: isV2 ? packageRefusal(order, runners) : '', remember },
        shown,
        packageRoutes(apiClient, order, progress),
        joinRunners(runners, pictures, outputRoot, showSending),
      );
    },
    cancelUnsent(step: PackageStep) {
      batch.tell(noMessage);
      void runners[step].cancelPending();
    },
    async saveReports() {
      try {
        const tasks = pageTasks('product_package', businessMode);
        batch.tell({ text: await rewritePackageReports(tasks), tone: 'success' });
      } catch (error) {
        batch.tell(failureMessage(error));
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
