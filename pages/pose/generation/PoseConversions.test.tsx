// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { MannequinPreparation } from '../mannequin/MannequinPreparation';
import type { PoseMannequinRuntime } from '../mannequin/PoseMannequinRuntime';
import { PoseConversions } from './PoseConversions';

const prepared = (id: string) =>
  ({
    clientRequestId: id,
    referenceAssetId: id,
    preparationId: `pmp_${id}`,
    phase: 'prepared',
    preparationStatus: 'ready',
  }) as MannequinPreparation;

test('a double click confirms one pose, although the next one takes its place between the clicks', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const confirm = vi.fn(async () => {});
  const page = document.createElement('div');
  const root = createRoot(page);
  const clickFirst = (entries: MannequinPreparation[], detail: number) => {
    const snapshot = { processing: false, notice: '', revision: 0, statuses: {}, entries };
    const runtime = { confirm } as unknown as PoseMannequinRuntime;
    act(() => root.render(<PoseConversions {...{ runtime, snapshot }} readyIds={[]} photos={[]} />));
    const button = [...page.querySelectorAll('button')].find((each) => each.textContent === '确认入库');
    act(() => void button?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail })));
  };
  document.body.append(page);
  clickFirst([prepared('a'), prepared('b')], 1);
  clickFirst([prepared('b')], 2);
  expect(confirm.mock.calls).toEqual([['a']]);
  act(() => root.unmount());
});
