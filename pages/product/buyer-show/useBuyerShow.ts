import { useRef, useState } from 'react';
import { createStore } from 'zustand/vanilla';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isTaskDone } from '../../../contracts/errors/taskStatusWords';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { makeClientRequestId } from '../../base/requestIds';
import { useSelector } from '../../base/useSelector';
import { capabilityObstacle, capabilityTier } from '../../forms/capabilityOptions';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import {
  draftHasSentRequest,
  fileIdentity,
  makeGenerationDraftKey,
} from '../../tasks/generation-v2/generationDraftKey';
import { EVENT_TONES } from '../../tasks/generation-v2/messageTones';
import type { TaskLifecycleEvent } from '../../tasks/generation-v2/TaskLifecycleEvent';
import { type GenerationTask, isUnsaved } from '../../tasks/records/GenerationTask';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { noMessage, type Tone } from '../../ui/Tone';
import { pageOrRunnerMessage } from '../layout/pageOrRunnerMessage';
import { usePaidPress } from '../layout/usePaidPress';
import type { ProductPageProps } from '../ProductPageProps';
import { BuyerComments } from './BuyerComments';
import {
  type BuyerShowOptions,
  type BuyerShowSubject,
  buildBuyerShowTask,
  defaultBuyerShowOptions,
} from './buyerShowTask';
import { uploadBuyerShowPhotos } from './uploadBuyerShowPhotos';
import { useBuyerShowWorkflow } from './useBuyerShowWorkflow';

interface BuyerShowForm extends BuyerShowOptions, BuyerShowSubject {
  readonly productFile?: File;
  readonly referenceFile?: File;
}

const emptyForm: BuyerShowForm = { ...defaultBuyerShowOptions, productName: '', category: '', scene: '' };

const buyerShowDraftKey = (form: BuyerShowForm, businessMode: string): string =>
  makeGenerationDraftKey([
    'buyer_show',
    businessMode,
    fileIdentity(form.productFile),
    fileIdentity(form.referenceFile),
    form.productName,
    form.category,
    form.scene,
    form.strength,
    form.requirePerson,
    form.regenerateModel,
    form.style,
    form.ratio,
    form.resolution,
  ]);

/** The form of the buyer-show page, and what becomes of its requests. */
export function useBuyerShow({ businessMode, apiClient, session }: ProductPageProps) {
  const [form, setForm] = useState(emptyForm);
  const [outputDir, setOutputDir] = useToolOutputDir('buyer_show', businessMode);
  const [wantsComment, setWantsComment] = useState(businessMode === 'domestic');
  const [comments] = useState(() => new BuyerComments());
  // A store, because results also arrive while the page is hidden.
  const [notices] = useState(() => createStore(() => noMessage));
  const notice = useSelector(notices);
  const tell = (text: string, tone: Tone) => notices.setState({ text, tone });
  const clearNotice = () => notices.setState(noMessage);
  const edits = useRef(0);
  const [isPressed, press] = usePaidPress();

  function onEvent({ state, task, message }: TaskLifecycleEvent): void {
    if (state === 'accepted' || state === 'result_ready') {
      void comments.requestBuyerComment(apiClient, task.id);
      // Whatever the notice said about reconnecting is over.
      if (notices.getState().tone === 'working') tell(task.message ?? '', 'working');
    } else if (state !== 'awaiting_confirmation') {
      tell(message || task.message || '正在恢复连接', EVENT_TONES[state]);
    }
  }

  function onPreview(task: GenerationTask): void {
    if (isUnsaved(task)) tell(task.message || '图片已生成，请重新保存', 'error');
    else if (isTaskDone(task.status)) tell('已保存 4 张买家秀', 'success');
  }

  const runner = useBuyerShowWorkflow({
    apiClient,
    session,
    businessMode,
    page: 'buyer_show',
    onEvent,
    onPreview,
  });
  const { capability } = runner;
  const draftKey = buyerShowDraftKey(form, businessMode);

  function obstacle(): string {
    if (draftHasSentRequest(runner.pending, draftKey)) return '这份任务正在处理，结果会自动更新';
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

  async function prepare(productFile: File) {
    const revision = edits.current;
    const isWanted = makeScopeGuard(undefined, () => edits.current === revision);
    const urls = await uploadBuyerShowPhotos(
      apiClient,
      { ...form, productFile },
      {
        incomplete: '素材上传未完成，请重试',
        assertWanted() {
          if (!isWanted()) throw new UserRefusal('账号或参数已变化，尚未提交');
        },
      },
    );
    const id = makeClientRequestId(`${businessMode}-buyer-show-v2`, session);
    const task = buildBuyerShowTask({
      ...form,
      ...urls,
      id,
      page: 'buyer_show',
      businessMode,
      session,
      outputDir,
    });
    if (wantsComment) comments.register(id, form);
    return [{ ...task, details: { ...task.details, generationDraftKey: draftKey } }];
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
    status: pageOrRunnerMessage(notice, runner),
    change,
    choosePhoto(slot: 'productFile' | 'referenceFile', files: readonly File[]) {
      const [file] = acceptedImageFiles(files);
      if (file) change({ [slot]: file });
      else tell('请上传 JPG、PNG 或 WEBP 图片', 'warning');
    },
    async chooseFolder() {
      const isCurrent = makeScopeGuard();
      const folder = await orvanta.selectDirectory(outputDir).catch(() => '');
      if (!folder || !isCurrent()) return;
      change({});
      setOutputDir(folder);
    },
    generate() {
      const { productFile } = form;
      if (!productFile) return tell('请上传商品图', 'warning');
      if (!form.productName.trim() && !form.category.trim())
        return tell('商品名称或商品类目至少填写一个', 'warning');
      if (!outputDir.trim()) return tell('请选择保存目录', 'warning');
      clearNotice();
      void press(() => runner.beginQuote(() => prepare(productFile), { draftKey }));
    },
    cancelUnsent() {
      clearNotice();
      void runner.cancelPending();
    },
    saveOriginal(task: GenerationTask, images: string[]) {
      runner.selectTask(task, images);
      // Selecting reports the task's earlier save in a microtask, which must not pass for this one.
      queueMicrotask(clearNotice);
      return runner.saveSelected();
    },
  };
}
