// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { AccountSession } from '../../api/AccountSession';
import { SessionContext } from '../../api/SessionContext';
import { Collapsible } from '../../ui/Collapsible';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { type Message, noMessage } from '../../ui/Tone';
import { PaidButton } from './PaidButton';
import { unknownPrice } from './Price';

afterEach(() => vi.unstubAllGlobals());

const onPress = vi.fn();

function Form({ message = noMessage }: { message?: Message }) {
  const [name, setName] = useState('');
  return (
    <>
      <Collapsible title="更多">
        <LabeledInputField label="商品名称" data-field="name" value={name} onChange={setName} />
      </Collapsible>
      <button type="button" onClick={() => setName(name ? '' : '杯子')}>
        填写
      </button>
      <PaidButton
        label="开始生成"
        price={{ ...unknownPrice, points: '2' }}
        message={message}
        missing={name ? undefined : { text: '请填写商品名称', field: 'name' }}
        busy={false}
        onPress={onPress}
      />
    </>
  );
}

test('a press without a required field sends nothing, says so once, and leads to the field', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  await act(async () => root.render(<Form />));
  const input = place.querySelector('input');
  const [fill, start] = place.querySelectorAll('button');
  expect(document.getElementById(start?.getAttribute('aria-describedby') ?? '')?.textContent).toBe('2 点');
  expect(place.textContent).not.toContain('请填写');

  await act(async () => start?.click());
  expect(onPress).not.toHaveBeenCalled();
  expect(place.querySelector('[role=status]')?.textContent).toBe('请填写商品名称');
  expect(place.querySelector('details')?.open).toBe(true);
  expect(document.activeElement).toBe(input);
  expect(input?.getAttribute('aria-invalid')).toBe('true');

  // Why an attempt to fill it in has failed is news, until the next press.
  const refusal: Message = { text: '名称过长', tone: 'warning' };
  await act(async () => root.render(<Form message={refusal} />));
  expect(place.querySelector('[role=status]')?.textContent).toBe(refusal.text);
  await act(async () => start?.click());
  expect(place.querySelector('[role=status]')?.textContent).toBe('请填写商品名称');

  await act(async () => root.render(<Form />));
  await act(async () => fill?.click());
  expect(place.textContent).not.toContain('请填写');
  expect(input?.hasAttribute('aria-invalid')).toBe(false);
  await act(async () => start?.click());
  expect(onPress).toHaveBeenCalledTimes(1);

  // Emptied again, the form says nothing before the next press.
  await act(async () => fill?.click());
  expect(place.textContent).not.toContain('请填写');
  expect(input?.hasAttribute('aria-invalid')).toBe(false);
  await act(async () => root.unmount());
});

test('a refusal for lack of points is over once points have come in or the limit for one task has been raised', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.createElement('div');
  const root = createRoot(place);
  const refusal = { text: '额度不足', tone: 'error', reason: 'points' } as const;
  const show = async (
    message: Message,
    image_remaining_balance: number,
    single_task_point_limit?: number,
  ) => {
    const session = { image_remaining_balance, single_task_point_limit } as AccountSession;
    await act(async () =>
      root.render(
        <SessionContext value={session}>
          <PaidButton
            label="开始生成"
            price={unknownPrice}
            message={message}
            busy={false}
            onPress={onPress}
          />
        </SessionContext>,
      ),
    );
  };
  /** Whether a new refusal is shown while balance and limit change. */
  async function shownDuring(...steps: [balance: number, limit?: number][]): Promise<boolean[]> {
    await show(noMessage, ...(steps[0] ?? [0]));
    const shown: boolean[] = [];
    for (const step of steps) {
      await show(refusal, ...step);
      shown.push(place.textContent?.includes(refusal.text) ?? false);
    }
    return shown;
  }
  expect(await shownDuring([9], [1], [5], [1])).toEqual([true, true, false, false]);
  expect(await shownDuring([9, 2], [8, 1], [8, 2], [7, 1])).toEqual([true, true, false, false]);
  expect(await shownDuring([9, 2], [9])).toEqual([true, false]);
  await act(async () => root.unmount());
});

test('that an order was not sent since its form has changed stands until the next press that orders', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const place = document.createElement('div');
  const root = createRoot(place);
  const outdated: Message = { text: '参数已变化，尚未提交', tone: 'warning', reason: 'outdated' };
  const saved: Message = { text: '已保存 4 张', tone: 'success' };
  const show = (message: Message, missing?: string) =>
    act(async () =>
      root.render(
        <PaidButton
          label="开始生成"
          price={unknownPrice}
          message={message}
          missing={missing ? { text: missing } : undefined}
          busy={false}
          onPress={onPress}
        />,
      ),
    );
  const lines = () => [...place.querySelectorAll('p')].map((line) => line.textContent);
  const press = () => act(async () => place.querySelector('button')?.click());

  await show({ ...outdated, reason: 'refused' });
  await show(noMessage);
  expect(lines()).toEqual([]);

  await show(outdated);
  expect(lines()).toEqual([outdated.text]);
  await show(saved);
  const [unsent] = lines();
  expect(unsent).toMatch('上一份尚未提交');
  expect(lines()).toEqual([unsent, saved.text]);
  await show(noMessage, '请上传商品图');
  await press();
  expect(lines()).toEqual(['请上传商品图']);
  await show(noMessage);
  expect(lines()).toEqual([unsent]);
  await press();
  expect(lines()).toEqual([]);

  // The user has given up what was prepared for it.
  await show(outdated);
  await show({ text: '已取消', tone: 'neutral', reason: 'cancelled' });
  expect(lines()).toEqual(['已取消']);

  // The page takes the same words back only after the press.
  await show({ ...outdated });
  await press();
  await show(noMessage);
  expect(lines()).toEqual([]);
  await act(async () => root.unmount());
});
