import { useMemo, useRef, useState } from 'react';
import { createStore } from 'zustand/vanilla';
import { initialOutputDir, outputFolderRefusal } from '../../api/outputFolders';
import { useSelector } from '../../base/useSelector';
import { usePrice } from '../../forms/price/usePrice';
import { nothingAsked, notUnderWay, picturesFor, planOrder } from '../../tasks/generation-v2/planOrder';
import { useGenerationV2Workflow } from '../../tasks/generation-v2/useGenerationV2Workflow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage, pageHistory } from '../../tasks/records/generationTaskStore';
import { ANY_FILE } from '../../tasks/records/requestKey';
import { useTasks } from '../../tasks/records/useTasks';
import { replayTask } from '../../tasks/replay/replayTask';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { noMessage } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import { pageOrRunnerMessage } from '../layout/pageOrRunnerMessage';
import { usePaidPress } from '../layout/usePaidPress';
import type { ProductPageProps } from '../ProductPageProps';
import {
  emptySkuForm,
  missingSkuField,
  SKU_UNDER_WAY,
  type SkuForm,
  skuFormRefusal,
  skuQuantities,
} from './SkuForm';
import { prepareSkuImages, type SkuOrder, type SkuRunReport, sendSkuImages } from './sendSkuImages';
import { skuPictures, skuRequest } from './skuImageRequest';
import { SKU_MAX_REFERENCES } from './skuPresets';

const noResults = {
  message: noMessage,
  about: undefined as SkuRunReport['about'],
  hasPreviews: false,
  isV2Selected: false,
};

/** The form of the SKU page, and what becomes of its requests. */
export function useSkuImages({ businessMode, apiClient, session }: ProductPageProps) {
  const [form, setForm] = useState<SkuForm>(() => ({
    ...emptySkuForm,
    outputDir: initialOutputDir('sku_image', businessMode),
  }));
  // A store, because results also arrive while the page is hidden.
  const [store] = useState(() => createStore(() => noResults));
  const results = useSelector(store);
  const showTask = ({ generationRoute }: GenerationTask, images: readonly string[]) =>
    store.setState({ hasPreviews: images.length > 0, isV2Selected: generationRoute === 'v2' });
  const refuse = (text: string) => store.setState({ message: { text, tone: 'warning' }, about: undefined });

  const runner = useGenerationV2Workflow({
    apiClient,
    session,
    businessMode,
    pendingWorkflow: { page: 'sku_image', workspace: 'image' },
    draftRevisionRef: useRef(0),
    onPreview: showTask,
  });
  const [isPressed, press] = usePaidPress();

  const tasks = useTasks((all) => all.filter(isOfPage('sku_image', businessMode)));
  const pictures = useMemo(
    () => skuPictures({ ...form, businessMode }, skuQuantities(form)),
    [form, businessMode],
  );
  const keys = useMemo(() => pictures.map(({ key }) => key), [pictures]);
  const isEmpty = !form.productFile;
  const plan = useMemo(
    () => planOrder(keys, runner.pending, pageHistory('sku_image', businessMode, tasks), isEmpty),
    [keys, runner.pending, businessMode, tasks, isEmpty],
  );

  const isOver = results.about && !tasks.some(results.about);

  const isV2 = form.model === 'image_gpt_2_5';
  const { left, isContinued } = plan;
  const isBusy = isPressed || ((isV2 || left.length > 0) && runner.busy);
  const picturesOf = (asked: readonly string[]) => picturesFor(asked, pictures, keys);

  const make = (id: string) => skuRequest({ ...form, businessMode }, 1, id, [ANY_FILE]).payload;
  const price = usePrice(apiClient, [{ make, count: plan.asked.length || pictures.length }], { left });

  function obstacle(): string {
    if (left.length > 0) return '';
    if (plan.isUnderWay) return plan.note || SKU_UNDER_WAY;
    return isV2 && !isContinued && !runner.capability.available ? runner.capability.message : '';
  }

  function submitLabel(): string {
    if (isBusy) return isV2 ? '正在处理原任务' : '生成中';
    if (isContinued) return '继续生成';
    return !isV2 && results.hasPreviews ? '重新生成 SKU 图' : '生成 SKU 图';
  }

  function change(changes: Partial<SkuForm>): void {
    runner.invalidateQuote();
    store.setState({ message: noMessage });
    setForm((current) => ({ ...current, ...changes }));
  }

  async function sendLegacy(order: SkuOrder): Promise<void> {
    const history = pageHistory('sku_image', businessMode);
    const asked = notUnderWay(plan.asked, [], history);
    if (asked.length === 0) return refuse(nothingAsked(plan.asked, [], history, SKU_UNDER_WAY));
    let isAnswered = false;
    const showStage = (text: string) =>
      isAnswered || store.setState({ message: { text, tone: 'working', isAnnounced: true } });
    store.setState(noResults);
    showStage('正在准备 SKU 图片任务');
    const { answered, ended } = sendSkuImages(apiClient, order, picturesOf(asked), showStage);
    store.setState(await answered);
    isAnswered = true;
    void ended.then((end) => store.setState({ ...end, hasPreviews: end.message.tone === 'success' }));
  }

  /** The runner's answer must not be hidden by an earlier message of the page. */
  const byRunner = (action: () => Promise<unknown>) => () => {
    store.setState({ message: noMessage });
    return action();
  };

  return {
    form,
    isV2,
    isBusy,
    capability: runner.capability,
    pending: runner.pending,
    obstacle: obstacle(),
    price,
    missing: left.length > 0 ? undefined : missingSkuField(form),
    submitLabel: submitLabel(),
    /** What the next press makes. */
    next:
      left.length > 0
        ? left.map(({ details }) => Number(details?.['SKU 数量']))
        : (plan.isUnderWay ? pictures : picturesOf(plan.asked)).map(({ quantity }) => quantity),
    note: plan.note,
    status: pageOrRunnerMessage(isOver ? noMessage : results.message, runner),
    change,
    chooseProduct(files: readonly File[]) {
      const [productFile] = acceptedImageFiles(files);
      if (productFile) change({ productFile });
      else refuse('请上传 JPG、PNG 或 WEBP 商品图');
    },
    /** Without a place the files are appended; with one, the first of them replaces the reference there. */
    chooseReferences(files: readonly File[], place?: number) {
      const { referenceFiles } = form;
      const room = place === undefined ? SKU_MAX_REFERENCES - referenceFiles.length : 1;
      const taken = acceptedImageFiles(files).slice(0, room);
      if (taken.length === 0) return refuse('参考风格图仅支持 JPG、PNG 或 WEBP，最多 3 张');
      change({ referenceFiles: referenceFiles.toSpliced(place ?? referenceFiles.length, 1, ...taken) });
    },
    generate() {
      if (left.length > 0) return void press(byRunner(() => runner.recoverPending(left.map(({ id }) => id))));
      const { productFile } = form;
      const refusal = skuFormRefusal(form, runner.capability) || outputFolderRefusal(form.outputDir);
      if (refusal || !productFile) return refuse(refusal);
      const order = { ...form, productFile, businessMode, operator: session.actor_user_name || '当前账号' };
      const sendV2 = byRunner(() =>
        runner.beginQuote((missing) => prepareSkuImages(apiClient, order, picturesOf(missing)), {
          asked: plan.asked,
          outputDir: form.outputDir.trim(),
        }),
      );
      void press(isV2 ? sendV2 : () => sendLegacy(order));
    },
    cancelUnsent: byRunner(runner.cancelPending),
    resave:
      results.isV2Selected && results.hasPreviews
        ? byRunner(() => runner.saveSelected(form.outputDir))
        : undefined,
    isRunnerBusy: runner.busy,
    restore: useHandler((task: GenerationTask, images: string[]) => {
      runner.selectTask(task, images);
      showTask(task, images);
    }),
    regenerate: useHandler((task: GenerationTask) => replayTask(task, apiClient, session)),
  };
}

export type SkuImages = ReturnType<typeof useSkuImages>;
