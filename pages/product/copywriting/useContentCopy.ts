import { useState } from 'react';
import type { ApiClient } from '../../api/ApiClient';
import { shareOpenOrder } from '../../api/transport/shareOpenOrder';
import { announce, announced } from '../../base/announce';
import { useSelector } from '../../base/useSelector';
import type { Missing } from '../../forms/useMissingField';
import { createRuntime, setRuntimeStep, type TaskRuntime } from '../../tasks/records/TaskRuntime';
import { type Message, noMessage } from '../../ui/Tone';
import { copyTexts } from './CopyTexts';
import { copyFailure } from './copyFailure';
import { COPY_KINDS, type CopyKind } from './copyKinds';
import { copyWithNotice } from './copyWithNotice';
import { requestCopy } from './requestCopy';
import { usePaidText } from './usePaidText';

const CHECKED = '填写内容已确认';

const copyRuntime = () => createRuntime(['检查填写内容', '生成文案', '接收文案结果', '整理文案结果']);

/** A fresh runtime whose first steps are done, with these details. */
const withStepsDone = (details: readonly string[]): TaskRuntime =>
  details.reduce((runtime, detail, index) => setRuntimeStep(runtime, index, 'done', detail), copyRuntime());

const failedAfter = (details: readonly string[], message: string): TaskRuntime => ({
  ...setRuntimeStep(withStepsDone(details), details.length, 'failed', message),
  status: 'failed',
  message,
});

const copyFailureRuntime = ({ text, reason }: Message): TaskRuntime => ({
  ...failedAfter([CHECKED], text),
  reason,
});

/** The form of a copywriting page, with the fields named as in the request, and its texts. */
export function useContentCopy(
  kind: CopyKind,
  title: string,
  apiClient: Pick<ApiClient, 'generateContentPackage'>,
) {
  const [copies] = useState(() => copyTexts()[kind]);
  const [form, setForm] = useState(() => ({
    content_type: COPY_KINDS[kind].contentTypes[0]?.value ?? '',
    tone: COPY_KINDS[kind].tones[0]?.value ?? '',
    product_name: '',
    category: '',
    selling_points: '',
    target_audience: '',
    usage_scene: '',
    offer: '',
    avoid_terms: '',
    ...copies.entered.current,
  }));
  const [runtime, setRuntime] = useState(copyRuntime);
  const { texts, openId, unreadIds } = useSelector(copies);
  const [copyNotice, setCopyNotice] = useState(noMessage);
  const { isBusy, write, noteText } = usePaidText(setCopyNotice, copies.writtenAt);

  async function request(): Promise<void> {
    setCopyNotice(noMessage);
    const message = '正在生成文案';
    announce(`${title}：${message}`);
    setRuntime({
      ...setRuntimeStep(withStepsDone([CHECKED]), 1, 'active', message),
      status: 'submitting',
      message,
    });
    try {
      await shareOpenOrder([kind, form], async () =>
        copies.add(
          form.product_name.trim() || form.category.trim(),
          await requestCopy(apiClient, kind, form),
          openId,
        ),
      );
      noteText();
      const done = withStepsDone([CHECKED, '文案已生成', '已收到文案结果', '文案结果已整理']);
      setRuntime({ ...done, status: 'completed', message: '文案生成完成' });
      announce(`${title}：文案生成完成`);
    } catch (error) {
      setRuntime(copyFailureRuntime(announced(title, copyFailure(error))));
    }
  }

  function missing(): Missing | undefined {
    if (!form.product_name.trim() && !form.category.trim())
      return { text: '商品名称或商品类目至少填写一个', field: 'product_name' };
    return form.selling_points.trim() ? undefined : { text: '请填写核心卖点', field: 'selling_points' };
  }

  return {
    runtime,
    texts,
    openId,
    unreadIds,
    body: copies.body,
    copyNotice,
    isBusy,
    missing: missing(),
    /** What one field gets. */
    field: (name: keyof typeof form) => ({
      'data-field': name,
      value: form[name],
      onChange(text: string) {
        copies.entered.current = { ...copies.entered.current, [name]: text };
        setForm((current) => ({ ...current, [name]: text }));
      },
    }),
    generate: () => write(request),
    copy: (label: string, text: string) => void copyWithNotice(label, text).then(setCopyNotice),
    changeBody: (text: string) => copies.edit(openId, text),
    open(id: string) {
      setCopyNotice(noMessage);
      copies.open(id);
    },
  };
}
