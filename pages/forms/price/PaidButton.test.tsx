// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { Collapsible } from '../../ui/Collapsible';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { PaidButton } from './PaidButton';
import { unknownPrice } from './Price';

afterEach(() => vi.unstubAllGlobals());

const onPress = vi.fn();

function Form() {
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
