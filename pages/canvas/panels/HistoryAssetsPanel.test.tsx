// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { LocalAssetFilter } from '../../../contracts/bridge/assetChannels';
import { beginAccountScope } from '../../base/accountScope';
import { HistoryAssetsPanel } from './HistoryAssetsPanel';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test.each(['an asset is used', 'a page fails'])(
  'the library is read to its end if %s meanwhile',
  async (event) => {
    beginAccountScope({ actor_user_id: 1 });
    const ids = Array.from({ length: 200 }, (_, index) => `a${index}`);
    let requests = 0;
    async function listLocalAssets({ offset = 0, limit = 0 }: LocalAssetFilter) {
      requests += 1;
      if (requests === 2 && event === 'a page fails') throw new Error('EIO: i/o error, read');
      // It comes first from now on.
      if (requests === 2) ids.unshift(...ids.splice(-1));
      const items = ids.slice(offset, offset + limit).map((id) => ({ id, kind: 'image' }));
      return { ok: true, items, total: ids.length, root: '' };
    }
    vi.stubGlobal('orvanta', { listLocalAssets });
    vi.stubGlobal(
      'IntersectionObserver',
      vi.fn(
        class {
          observe = vi.fn();
          disconnect = vi.fn();
        },
      ),
    );

    const page = document.createElement('div');
    const root = createRoot(page);
    onTestFinished(() => act(() => root.unmount()));
    const settleAfter = (step: () => void) =>
      act(async () => {
        step();
        await new Promise((done) => setTimeout(done, 20));
      });
    const press = (words: string) =>
      settleAfter(() =>
        [...page.querySelectorAll('button')].find(({ textContent }) => textContent === words)?.click(),
      );
    await settleAfter(() =>
      root.render(<HistoryAssetsPanel onClose={vi.fn()} onUseAsset={vi.fn()} onDownloadAssets={vi.fn()} />),
    );
    await press('重新加载');
    await press('批量选择');
    await settleAfter(() => page.querySelector<HTMLInputElement>('input[type=checkbox]')?.click());
    expect(page.textContent).toContain(`已选 ${event === 'a page fails' ? 200 : 199} 项`);
  },
);
