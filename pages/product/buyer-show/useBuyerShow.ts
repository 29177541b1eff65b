import { useCallback, useMemo, useRef, useState } from 'react';
import { createStore } from 'zustand/vanilla';
import { selectFolder } from '../../api/selectFolder';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { useSelector } from '../../base/useSelector';
import { withNote } from '../../forms/batch/usePictureBatch';
import { useUnfinishedOrder } from '../../forms/batch/useUnfinishedOrder';
import { capabilityObstacle, capabilityTier } from '../../forms/capabilityOptions';
import { loadFormDraft, saveFormDraftField } from '../../forms/formDrafts';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { usePrice } from '../../forms/price/usePrice';
import type { Missing } from '../../forms/useMissingField';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { planOrder } from '../../tasks/generation-v2/planOrder';
import type { TaskLifecycleEvent } from '../../tasks/generation-v2/TaskLifecycleEvent';
import { whileReplacing } from '../../tasks/generation-v2/whileReplacing';
import { type GenerationTask, isUnsaved } from '../../tasks/records/GenerationTask';
import { isOfPage, pageHistory } from '../../tasks/records/generationTaskStore';
import { asksFor, storedFile } from '../../tasks/records/requestKey';
import { isAt } from '../../tasks/records/requestStage';
import { useTasks } from '../../tasks/records/useTasks';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { type Message, noMessage, type Tone } from '../../ui/Tone';
import { pageOrRunnerMessage } from '../layout/pageOrRunnerMessage';
import { usePaidPress } from '../layout/usePaidPress';
import type { ProductPageProps } from '../ProductPageProps';
import { buyerComments } from './BuyerComments';
import { type BuyerShowForm, buyerShowKey, emptyBuyerShowForm, prepareBuyerShow } from './BuyerShowForm';
import { buyerShowPriceRequest } from './buyerShowTask';
import { useBuyerShowWorkflow } from './useBuyerShowWorkflow';

/** What a restart loses beside the files. The reference names the set that was ordered with it. */
const settingsOf = ({ productFile, referenceFile, ...settings }: BuyerShowForm, wantsComment: boolean) => ({
  ...settings,
  wantsComment,
  reference: referenceFile && storedFile(referenceFile),
});
type Settings = ReturnType<typeof settingsOf>;

const REFERENCE_MISSING: Message = { text: '买家参考图需要重新选择', tone: 'warning' };

/** The form of the buyer-show page, and what becomes of its requests. */
export function useBuyerShow({ businessMode, apiClient, session }: ProductPageProps) {
  const [form, setForm] = useState<BuyerShowForm>(() => ({
    ...emptyBuyerShowForm,
    ...loadFormDraft('buyer_show', businessMode).params,
  }));
  const [outputDir, setOutputDir] = useToolOutputDir('buyer_show', businessMode);
  const { reference: _, ...first } = settingsOf(emptyBuyerShowForm, businessMode === 'domestic');
  const [wantsComment, setWantsComment] = useState(first.wantsComment);
  const [comments] = useState(buyerComments);
  // A store, because results also arrive while the page is hidden.
  const [notices] = useState(() => createStore(() => noMessage));
  const notice = useSelector(notices);
  const tellOrder = (text: string, tone: Tone) => notices.setState({ text, tone, isAnnounced: true });
  const clearNotice = () => notices.setState(noMessage);
  /** Why the last order failed, which its card says. */
  const [failure, setFailure] = useState('');
  const edits = useRef(0);
  const [isPressed, press] = usePaidPress();

  function onEvent(event: TaskLifecycleEvent): void {
    const { task, message } = event;
    comments.onEvent(apiClient, event);
    if (!isAt(task, 'failed')) return;
    clearNotice();
    setFailure(message || task.message || '');
  }

  function onPreview(task: GenerationTask): void {
    if (isUnsaved(task)) tellOrder(task.message || '图片已生成，请重新保存', 'error');
    else if (isAt(task, 'saved')) tellOrder('已保存 4 张买家秀', 'success');
  }

  const runner = useBuyerShowWorkflow({
    apiClient,
    session,
    businessMode,
    page: 'buyer_show',
    onEvent,
    onPreview,
  });
  const { capability, pending } = runner;
  const said = pageOrRunnerMessage(notice, runner);
  const news = said.text === failure ? noMessage : said;
  const tasks = useTasks((all) => all.filter(isOfPage('buyer_show', businessMode)));
  const { productFile } = form;
  const keysWith = useCallback(
    ({ reference, wantsComment: _, ...settings }: Settings) => [
      buyerShowKey({ ...settings, productFile, referenceFile: reference as File | undefined }, businessMode),
    ],
    [productFile, businessMode],
  );
  const settings = useMemo(() => settingsOf(form, wantsComment), [form, wantsComment]);
  const [key = ''] = useMemo(() => keysWith(settings), [keysWith, settings]);
  const { remember, offer, order } = useUnfinishedOrder({
    place: ['buyer_show', businessMode],
    first,
    settings,
    keysWith,
    takeOver({ reference: _, wantsComment, ...restored }) {
      setWantsComment(wantsComment);
      change(restored);
    },
    unit: '组',
  });
  const plan = useMemo(
    () => planOrder([key], pending, pageHistory('buyer_show', businessMode, tasks), !form.productFile),
    [key, pending, businessMode, tasks, form.productFile],
  );
  const { left } = plan;
  const reference = form.referenceFile ? undefined : order?.reference;
  const lacksReference = order && reference && keysWith({ ...settings, reference })[0] === keysWith(order)[0];
  const hasLeft = left.length > 0;
  const make = (id: string) => buyerShowPriceRequest(form, businessMode, id);
  const price = usePrice(apiClient, [{ make, count: 1 }], { left });

  function missing(): Missing | undefined {
    if (hasLeft) return undefined;
    if (!form.productFile) return { text: '请上传商品图', field: 'product' };
    if (!form.productName.trim() && !form.category.trim())
      return { text: '商品名称或商品类目至少填写一个', field: 'name' };
    return outputDir.trim() ? undefined : { text: '请选择保存目录', field: 'folder' };
  }

  function obstacle(): string {
    if (plan.left.length > 0) return '';
    if (plan.isUnderWay) return plan.note || '这份任务正在处理，结果会自动更新';
    const ratios = capabilityTier(capability, form.resolution)?.ratioOptions ?? [];
    const isOffered = ratios.some(({ value }) => value === form.ratio);
    return (
      capabilityObstacle(capability, form.resolution) || (isOffered ? '' : '请选择当前母图清晰度支持的比例')
    );
  }

  function change(changes: Partial<BuyerShowForm>): void {
    edits.current += 1;
    runner.invalidateQuote();
    clearNotice();
    setForm((current) => ({ ...current, ...changes }));
  }

  /** Call before the sets are sent: the last press decides, also about those that an earlier one has prepared. */
  const wantComments = (sets: readonly PendingImageRequest[]) => {
    for (const { id } of sets) comments.want(id, wantsComment);
  };

  async function prepare(productFile: File) {
    const revision = edits.current;
    const isWanted = makeScopeGuard(undefined, () => edits.current === revision);
    const task = await prepareBuyerShow(
      { apiClient, session, businessMode },
      { ...form, productFile, outputDir },
      isWanted,
    );
    wantComments([task]);
    return [task];
  }

  return {
    form,
    outputDir,
    wantsComment,
    setWantsComment,
    comments,
    runner,
    isBusy: isPressed || runner.busy,
    obstacle: obstacle(),
    missing: missing(),
    // The service doesn't price texts beforehand.
    price: price?.points && wantsComment ? { ...price, note: '评语另计' } : price,
    submitLabel: plan.isContinued ? '继续生成' : '生成 4 张买家秀',
    status: withNote(news, lacksReference ? REFERENCE_MISSING : { text: plan.note, tone: 'neutral' }),
    offer,
    change,
    /** Only what the user enters outlasts a sign-in: an order's settings come back with its photos. */
    field: (name: 'productName' | 'category' | 'scene') => ({
      value: form[name],
      onChange(text: string) {
        saveFormDraftField('buyer_show', businessMode, name, text);
        change({ [name]: text });
      },
    }),
    choosePhoto(slot: 'productFile' | 'referenceFile', files: readonly File[]) {
      const [file] = acceptedImageFiles(files);
      if (!file) return notices.setState({ text: '请上传 JPG、PNG 或 WEBP 图片', tone: 'warning' });
      change({ [slot]: file });
    },
    async chooseFolder() {
      const isCurrent = makeScopeGuard();
      const folder = await selectFolder(outputDir);
      if (!folder || !isCurrent()) return;
      change({});
      setOutputDir(folder);
    },
    generate() {
      setFailure('');
      if (plan.left.length > 0) {
        clearNotice();
        wantComments(left);
        return void press(() =>
          runner.recoverPending(
            plan.left.map(({ id }) => id),
            { outputDir },
          ),
        );
      }
      if (!productFile) return;
      clearNotice();
      const { replaced } = remember();
      wantComments(pending.filter((entry) => isUnsent(entry) && asksFor(entry, key)));
      const { asked } = plan;
      const order = () => runner.beginQuote(() => prepare(productFile), { asked, outputDir });
      void press(() => whileReplacing(['buyer_show', businessMode], { asked, replaced }, runner, order));
    },
    cancelUnsent() {
      clearNotice();
      void runner.cancelPending();
    },
    saveOriginal(task: GenerationTask, images: string[]) {
      runner.selectTask(task, images);
      // Selecting reports the task's earlier save in a microtask, which must not pass for this one.
      queueMicrotask(clearNotice);
      return runner.saveSelected(outputDir);
    },
  };
}
