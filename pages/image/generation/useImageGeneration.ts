import { useEffect, useMemo, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { selectFolder } from '../../api/selectFolder';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { useSelector } from '../../base/useSelector';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import { lacksReferences } from '../../forms/composer/referenceTokens';
import { draftFieldValue, saveFormDraftField } from '../../forms/formDrafts';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { usePrice } from '../../forms/price/usePrice';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { lostOrderNote } from '../../tasks/generation-v2/planOrder';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { asksFor } from '../../tasks/records/requestKey';
import { repeatingOf } from '../../tasks/records/requestStage';
import { useTasks } from '../../tasks/records/useTasks';
import { replayTask } from '../../tasks/replay/replayTask';
import type { Message } from '../../ui/Tone';
import { useHandler } from '../../ui/useHandler';
import { ImageGeneration } from './ImageGeneration';
import { imageChoices } from './imageChoices';
import { firstForm, type ImageForm, vessa35Choices } from './imageForm';
import { imageKey, imageRequest } from './imageRequest';
import { pressAnswer } from './pressAnswer';

export interface ImageGenerationOptions {
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
}

const REFERENCES_MISSING: Message = { text: '参考图需要重新添加', tone: 'warning' };

/** Whether at least a quarter of a text is left at the beginning and the end of its successor. */
function isLeftIn(text: string, successor: string): boolean {
  const most = Math.min(text.length, successor.length);
  let [start, end] = [0, 0];
  while (start < most && text[start] === successor[start]) start += 1;
  while (end < most - start && text.at(-1 - end) === successor.at(-1 - end)) end += 1;
  return start + end >= text.length / 4;
}

const promptOf = ({ regenerateRequest }: GenerationTask): string =>
  recordText(regenerateRequest?.payload, ['prompt']);

/** The unsent request that the form asks for, or the one whose card was just opened into it. */
function waitingRequest(
  pending: readonly PendingImageRequest[],
  { ordered, ...wish }: { form: ImageForm; images: readonly ComposerImageRef[]; ordered: string },
  businessMode: BusinessMode,
): PendingImageRequest | undefined {
  const unsent = pending.filter(isUnsent);
  if (wish.form.model !== 'image_gpt_2_5' || unsent.length === 0) return undefined;
  const key = imageKey(wish, businessMode);
  const isOpened = (entry: PendingImageRequest) =>
    entry.id === ordered && promptOf(entry) === wish.form.prompt.trim();
  return unsent.find((entry) => asksFor(entry, key)) ?? unsent.find(isOpened);
}

/** The form, its price and its folder, with the `ImageGeneration` that submits it. */
export function useImageGeneration({ businessMode, apiClient, session }: ImageGenerationOptions) {
  const generation = useMemo(() => new ImageGeneration(apiClient, businessMode), [apiClient, businessMode]);
  useEffect(() => {
    generation.start();
    return () => generation.stop();
  }, [generation]);
  const state = useSelector(generation);

  const [form, setForm] = useState(() => ({
    ...firstForm,
    prompt: draftFieldValue('multi_image', businessMode, 'prompt'),
  }));
  const [images, setImages] = useState<readonly ComposerImageRef[]>([]);
  /** The prompt that has outlasted a sign-in, if the pictures beside it have not. */
  const [lonelyPrompt, setLonelyPrompt] = useState(() =>
    draftFieldValue('multi_image', businessMode, 'hasImages') ? form.prompt : undefined,
  );
  const [ownFolder, setOwnFolder] = useToolOutputDir('multi_image', businessMode);
  /** The request whose card has filled the form. */
  const [opened, setOpened] = useState('');
  const { model, ratio, resolution } = form;
  const choices = useMemo(
    () => imageChoices({ model, ratio, resolution }, state.capability),
    [model, ratio, resolution, state.capability],
  );
  const { message, selected, ordered } = state;
  const waiting = useMemo(
    () => waitingRequest(state.pending, { form, images, ordered }, businessMode),
    [state.pending, form, images, ordered, businessMode],
  );
  // A request that was never sent brings its folder, for itself alone.
  const folder = (waiting?.id === opened && waiting.outputDir) || ownFolder;
  // One picture is priced, so that a new count needs no new quote.
  const priced = { form: { ...form, prompt: '商品', count: 1 }, images: [] };
  const quoted = usePrice(apiClient, [
    waiting
      ? { make: () => waiting.regenerateRequest.payload, count: 1 }
      : { make: (id) => imageRequest(priced, businessMode, id, []).payload, count: form.count },
  ]);
  // All pictures are one task, whose points an account can be limited to.
  const price = quoted && { ...quoted, dearest: Number(quoted.points) };

  const tasks = useTasks((all) => {
    const own = all.filter(isOfPage('multi_image', businessMode));
    return own.some((task) => repeatingOf(task) === 'lost') ? own : [];
  });
  const lostNote = useMemo(
    () =>
      tasks.length > 0 ? lostOrderNote(imageKey({ form, images }, businessMode), state.pending, tasks) : '',
    [tasks, form, images, businessMode, state.pending],
  );

  // A split task is replaced by its first part.
  const isOrdered = selected?.id === ordered || selected?.id === `${ordered}-1`;
  const told = !message.text && selected && isOrdered ? pressAnswer(selected) : message;
  /** One that is typed over belongs to another picture. */
  const lacksImages = (prompt: string) =>
    prompt !== '' && lonelyPrompt !== undefined && isLeftIn(lonelyPrompt, prompt);

  const changeForm = (next: ImageForm) => {
    if (next === form) return;
    generation.formChanged();
    setForm(next);
  };

  /** What becomes of the prompt at the next sign-in depends on them. */
  const saveHasImages = (hasImages: boolean) =>
    saveFormDraftField('multi_image', businessMode, 'hasImages', hasImages ? 'true' : '');
  const noteImages = (hasImages: boolean) => {
    setLonelyPrompt(undefined);
    saveHasImages(hasImages);
  };

  return {
    ...state,
    /** The message beside the button. */
    answer: !told.text && lacksImages(form.prompt) ? REFERENCES_MISSING : told,
    form,
    folder,
    choices,
    price,
    changeForm,
    /** The prompt outlasts a sign-in, unlike the pictures that it names. */
    missing: lacksReferences(form.prompt, images)
      ? { text: '请重新添加提示词引用的参考图，或删去引用', field: 'prompt' }
      : undefined,
    changePrompt(prompt: string) {
      saveFormDraftField('multi_image', businessMode, 'prompt', prompt);
      // The next one is another picture's.
      if (!prompt) noteImages(images.length > 0);
      else if (lonelyPrompt !== undefined) saveHasImages(lacksImages(prompt));
      changeForm({ ...form, prompt });
    },
    /** The composer hands over its pictures when they have changed. */
    imagesChanged: useHandler((list: readonly ComposerImageRef[]) => {
      generation.formChanged();
      setImages(list);
      // Also called at first, without any.
      if (list.length !== images.length) noteImages(list.length > 0);
    }),
    /** What another press of the same form means, if it isn't plain. */
    note: lostNote,
    /** The request that the button continues; it was prepared before, and never sent. */
    waiting,
    continueWaiting: waiting && (() => void generation.continueRequest(waiting.id, folder.trim())),
    generate(images: readonly ComposerImageRef[]) {
      noteImages(images.length > 0);
      void generation.generate({
        form,
        images,
        outputDir: folder.trim(),
        operator: session.actor_user_name || '当前账号',
        estimatedPoints: price?.points ?? '',
      });
    },
    cancelUnsent: generation.cancelUnsent,
    openFolder: generation.openFolder,
    saveSelected: () => generation.saveSelected(folder.trim()),
    async chooseFolder() {
      const isCurrent = makeScopeGuard();
      const chosen = await selectFolder(folder);
      if (!chosen || !isCurrent()) return;
      setOpened('');
      setOwnFolder(chosen);
    },
    /** A request that was never sent fills a form without another text, and can be continued. */
    restore: useHandler((task: GenerationTask, pictures: string[]) => {
      const prompt = promptOf(task);
      const isWaiting = state.pending.some((request) => request.id === task.id && isUnsent(request));
      const isFree = ['', prompt].includes(form.prompt.trim());
      if (isWaiting && isFree) {
        changeForm({ ...form, ...vessa35Choices(task), prompt });
        setOpened(task.id);
      }
      generation.restore(task, pictures);
    }),
    regenerate: useHandler((task: GenerationTask) => replayTask(task, apiClient, session)),
  };
}
