// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { Waterfall } from './Waterfall';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
afterEach(() => vi.restoreAllMocks());

// Three columns. A digit for each card says in which one it is.
test.each([
  [
    'results keep the columns that their requests had',
    ...[[120, 120, 120, 120, 100, 100, 100], '0120120'],
    ...[[100, 100, 100, 100, 100, 100, 100], '0120120', '3456'],
  ],
  [
    'a card that is closed leaves the others in their columns',
    ...[[200, 100, 100, 100, 100], '01212'],
    ...[[100, 100, 100, 100, 100], '01212', ''],
  ],
] as [string, number[], string, number[], string, string][])(
  '%s',
  (_, first, columns, later, laterColumns, laterMoved) => {
    let heights = first;
    let resized = () => {};
    vi.stubGlobal(
      'ResizeObserver',
      class {
        constructor(arrange: () => void) {
          resized = arrange;
        }
        observe() {}
        disconnect() {}
      },
    );
    vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(332);
    vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockImplementation(function (this: HTMLElement) {
      return heights[Number(this.id)] ?? 0;
    });
    const place = document.createElement('div');
    const root = createRoot(place);
    const moved = () => [...place.querySelectorAll('[data-moved-at]')].map(({ id }) => id).join('');
    act(() =>
      root.render(
        <Waterfall columnWidth={100} maxColumns={4}>
          {Object.keys(first).map((id) => (
            <p key={id} id={id} />
          ))}
        </Waterfall>,
      ),
    );
    expect(moved()).toBe(Object.keys(first).join(''));
    for (const card of place.querySelectorAll('p')) delete card.dataset.movedAt;
    const shown = () =>
      [...place.querySelectorAll('p')].map(({ style }) => Number.parseInt(style.left, 10) / 116).join('');
    expect(shown()).toBe(columns);
    heights = later;
    resized();
    expect(shown()).toBe(laterColumns);
    expect(moved()).toBe(laterMoved);
    act(() => root.unmount());
  },
);
