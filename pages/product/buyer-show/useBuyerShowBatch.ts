import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { joinPath } from '../../api/outputFolders';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { useSelector } from '../../base/useSelector';
import { PictureBatch } from '../../forms/batch/PictureBatch';
import { withNote } from '../../forms/batch/usePictureBatch';
import { useUnfinishedOrder } from '../../forms/batch/useUnfinishedOrder';
import { loadFormDraft, saveFormDraftField } from '../../forms/formDrafts';
import { ordersOf, usePrice } from '../../forms/price/usePrice';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import type { OrderPlan } from '../../tasks/generation-v2/planOrder';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { fileAddress } from '../../tasks/records/requestKey';
import { useTasks } from '../../tasks/records/useTasks';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { type Message, noMessage } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import { pageOrRunnerMessage } from '../layout/pageOrRunnerMessage';
import type { ProductPageProps } from '../ProductPageProps';
import {
  type BuyerShowBatchForm,
  type BuyerShowBatchOptions,
  type BuyerShowRow,
  buyerShowRunRefusal,
  firstBatchOptions,
  isStepEditable,
  missingInRows,
  type RowOrder,
  type RowState,
  type RowStep,
  readBuyerShowRows,
  withOrder,
} from './BuyerShowRow';
import {
  type BuyerShowBatchSettings,
  buyerShowBatchSettings,
  firstBatchSettings,
  orderedSets,
  ownRow,
  rowsBeside,
  rowsForPhotos,
  rowsWith,
} from './buyerShowBatchSettings';
import { buyerShowRowRoutes } from './buyerShowRowRoutes';
import { buyerShowPriceRequest } from './buyerShowTask';
import { useBuyerShowWorkflow } from './useBuyerShowWorkflow';

const PAGE = 'buyer_show_batch';
const UNDER_WAY = '这些商品已提交过，结果会自动更新，不重复提交';
const NONE_WAITS = '没有待生成的商品；已完成的不会重复生成，失败的可单独重试';
const NONE_FAILED = '没有生成失败的商品';
const NO_PHOTO: Message = { text: '请上传 JPG、PNG 或 WEBP 图片', tone: 'warning' };
const ALL_ENDED: Message = { text: '本批已处理完成；失败行可单独重试', tone: 'success', isAnnounced: true };
const STOPS: Record<'stopping' | 'stopped', Message> = {
  stopping: { text: '已停止后续提交，已受理任务会继续处理', tone: 'neutral' },
  stopped: { text: '已停止后续任务，未提交的行可继续生成', tone: 'neutral' },
};

/** The rows of the buyer-show batch page, and what its presses order. Rows live in memory; their state in the records. */
export function useBuyerShowBatch({ businessMode, apiClient, session }: Omit<ProductPageProps, 'title'>) {
  const [form, setForm] = useState<BuyerShowBatchForm>(() => ({
    businessMode,
    options: { ...firstBatchOptions, ...loadFormDraft(PAGE, businessMode).params },
    rows: [],
  }));
  const { options, rows } = form;
  /** What the user did last, which decides what is said. */
  const [last, setLast] = useState<'press' | 'stopping' | 'stopped' | 'other'>('other');
  const stops = useRef(0);

  const runner = useBuyerShowWorkflow({ apiClient, session, businessMode, page: PAGE });
  const { pending, capability } = runner;
  const batch = useMemo(
    () => new PictureBatch<RowState>(apiClient, PAGE, businessMode, UNDER_WAY),
    [apiClient, businessMode],
  );
  useEffect(() => batch.start(), [batch]);
  const { pressed, message } = useSelector(batch);
  const tasks = useTasks((all) => all.filter(isOfPage(PAGE, businessMode)));
  const { states, start, retry } = useMemo(() => {
    const { states, start, retry } = readBuyerShowRows(form, pending, tasks, pressed);
    const planOf = (order: RowOrder) => ({ ...order, next: batch.read(order, pending, tasks).next });
    return { states, start: planOf(start), retry: planOf(retry) };
  }, [batch, form, pending, tasks, pressed]);

  // Rows bring back their own texts; these are the options for all.
  const photos = JSON.stringify(rows.map(({ productFile }) => fileAddress(productFile)));
  const settings = buyerShowBatchSettings(withOrder(form, states));
  const { remember, offer } = useUnfinishedOrder({
    place: [PAGE, businessMode],
    first: firstBatchSettings,
    settings,
    keysWith: useCallback(
      (settings: BuyerShowBatchSettings) => orderedSets(JSON.parse(photos), settings),
      [photos],
    ),
    savedWith(wanted) {
      if (wanted === settings) return states.map(({ setKey }) => setKey);
      const { rows: _, ...restored } = wanted;
      const filled = { ...form, options: { ...options, ...restored }, rows: rowsBeside(form, wanted) };
      return readBuyerShowRows(filled, pending, tasks).states.map(({ setKey }) => setKey);
    },
    takeOver(order, isBack) {
      const { rows: _, ...restored } = order;
      changeRows((all) => (isBack ? all.map(ownRow) : rowsBeside({ ...form, rows: all }, order)));
      changeOptions(restored);
    },
    unit: '个商品',
  });

  const countOf = (step: RowStep) => states.filter((state) => state.step === step).length;
  const [done, failed] = [countOf('done'), countOf('failed')];
  const isRunning = pressed !== null;
  const { left } = start.next;
  const isListEnded = rows.length > 0 && start.sources.length === 0 && left.length === 0;
  const make = (id: string) => buyerShowPriceRequest(options, businessMode, id);
  const { asked } = start.next;
  // They are sent as they are, whatever the options are now.
  const prepared = pending.filter(
    (entry) => isUnsent(entry) && asked.includes(entry.details?.pictureKey ?? ''),
  );
  const orders = [{ make, count: asked.length - prepared.length }, ...ordersOf(prepared)];
  const price = usePrice(apiClient, isRunning ? [] : orders, { left });
  const retried = retry.next.asked.length;
  const retryPrice = usePrice(apiClient, [{ make, count: isRunning ? 0 : retried }]);

  function said(): Message {
    if (last === 'stopping') return STOPS.stopping;
    const told = last === 'stopped' && !message.text ? STOPS.stopped : pageOrRunnerMessage(message, runner);
    const incomplete = states.find(
      ({ row, step }) => isStepEditable(step) && row.hadReference && !row.referenceFile,
    );
    // The rows report what is made.
    const news = last === 'press' && told.tone === 'success' ? noMessage : told;
    if (incomplete)
      return withNote(news, {
        text: `${incomplete.row.productName || '商品'}：买家参考图需要重新选择`,
        tone: 'warning',
      });
    const note = isRunning ? '' : start.next.note || (retry.next.note && `重试：${retry.next.note}`);
    const hasEnded = last === 'press' && !isRunning && done > 0 && done + failed === rows.length;
    return news.text || note || !hasEnded ? withNote(news, { text: note, tone: 'neutral' }) : ALL_ENDED;
  }

  function change(next: (form: BuyerShowBatchForm) => BuyerShowBatchForm): void {
    batch.formChanged();
    runner.invalidateQuote();
    if (last !== 'press') setLast('other');
    setForm(next);
  }
  const changeOptions = (changes: Partial<BuyerShowBatchOptions>) =>
    change((current) => ({ ...current, options: { ...current.options, ...changes } }));
  const changeRows = (next: (rows: readonly BuyerShowRow[]) => readonly BuyerShowRow[]) =>
    change((current) => ({ ...current, rows: next(current.rows) }));

  async function press(order: RowOrder & { next: OrderPlan }): Promise<void> {
    const refusal = left.length > 0 ? '' : buyerShowRunRefusal(order.sources, options, capability);
    const ordered = refusal ? form : withOrder(form, order.sources);
    setForm(ordered);
    setLast('press');
    const stop = stops.current;
    const isWanted = makeScopeGuard(undefined, () => stops.current === stop);
    await batch.press(
      {
        ...order,
        isV2: true,
        outputDir: (task) => options.outputDir.trim() && folderOf(options.outputDir, task),
        refusal,
        remember: () => remember(buyerShowBatchSettings({ ...ordered, rows: ordered.rows.map(ownRow) })),
        shownKeys: ordered.rows.flatMap(({ orderKey }) => orderKey ?? []),
      },
      order.next,
      buyerShowRowRoutes(apiClient, session, ordered, isWanted),
      runner,
    );
    setLast((current) => (current === 'stopping' ? 'stopped' : current));
  }

  return {
    form,
    states,
    runner,
    done,
    failed,
    price,
    retryPrice,
    isRunning,
    isStopping: last === 'stopping',
    isLocked: isRunning || runner.busy,
    /** How many sets the start orders. */
    startCount: asked.length,
    isContinued: start.next.isContinued,
    obstacle: isListEnded ? NONE_WAITS : start.next.isUnderWay ? start.next.note || UNDER_WAY : '',
    retryObstacle: failed === 0 ? NONE_FAILED : retried === 0 ? UNDER_WAY : '',
    missing: left.length > 0 ? undefined : missingInRows(start.sources, options),
    message: said(),

    offer,
    changeOptions,
    /** Only what the user enters outlasts a sign-in: an order's settings come back with its photos. */
    field: (name: 'category' | 'scene') => ({
      value: options[name],
      onChange(text: string) {
        saveFormDraftField(PAGE, businessMode, name, text);
        changeOptions({ [name]: text });
      },
    }),
    importPhotos(files: readonly File[]) {
      const photos = acceptedImageFiles(files);
      if (photos.length === 0) return batch.tell(NO_PHOTO);
      const added = rowsForPhotos(form, photos);
      changeRows((current) => rowsWith(current, added));
    },
    changeRow: useHandler((id: string, changes: Partial<BuyerShowRow>) =>
      changeRows((all) => all.map((row) => (row.id === id ? { ...row, ...changes } : row))),
    ),
    removeRow: useHandler((id: string) => changeRows((all) => all.filter((row) => row.id !== id))),
    refusePhoto: useHandler(() => batch.tell(NO_PHOTO)),
    clear: () => changeRows(() => []),
    fillBlankCategories() {
      const category = options.category.trim();
      if (!category) return batch.tell({ text: '请先填写批量商品类型', tone: 'warning' });
      changeRows(() =>
        states.map(({ row, step }) =>
          step === 'waiting' && !row.category.trim() && !row.kept?.category ? { ...row, category } : row,
        ),
      );
    },

    start: () => press(start),
    retry: () => press(retry),
    /** Nothing more is sent; accepted requests are followed and saved. */
    stop() {
      stops.current += 1;
      setLast('stopping');
      void runner.cancelPending();
    },
    cancelUnsent() {
      setLast('other');
      batch.tell(noMessage);
      void runner.cancelPending();
    },
    saveOriginal(task: GenerationTask, images: string[]) {
      setLast('other');
      batch.tell(noMessage);
      runner.selectTask(task, images);
      return runner.saveSelected(folderOf(options.outputDir, task));
    },
  };
}

/** The folder of the task's batch within the one that the form shows. */
export const folderOf = (formFolder: string, { outputDir = '' }: GenerationTask): string =>
  joinPath(formFolder.trim(), outputDir.split(/[\\/]/).at(-1) ?? '');

export type BuyerShowBatch = ReturnType<typeof useBuyerShowBatch>;
