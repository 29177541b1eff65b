// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { getPoseMannequinRuntime } from '../mannequin/PoseMannequinRuntime';
import { PoseLibraryBindDialog } from './PoseLibraryBindDialog';

afterEach(() => vi.useRealTimers());

test('a photo whose conversion takes very long is followed on, not taken for a removed one', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers();
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const uploaded: object[] = [];
  const prepare = async ({ clientRequestId = '' }) => ({
    clientRequestId,
    referenceAssetId: 'own',
    preparationId: `pmp_${clientRequestId}`,
    status: 'processing',
    conditionKind: 'mannequin',
    conditionVersion: 'pose-mannequin-condition-v1',
    chargedPoints: '0.00',
  });
  const api = {
    listPoseAssets: async () => ({ items: [] }),
    listPoseUploadedReferences: async () => ({ items: uploaded }),
    async uploadPoseAsset(kind: string, { size }: File) {
      uploaded.push({ status: 'uploaded', referenceAssetId: 'own', referencePreviewUrl: 'https://a.test/1' });
      return { assetId: 'own', kind, size };
    },
    preparePoseMannequin: prepare,
    getPoseMannequinPreparation: (id: string) => prepare({ clientRequestId: id.slice('pmp_'.length) }),
  } as unknown as ApiClient;
  const pass = () => act(() => vi.advanceTimersByTimeAsync(3_000));
  const root = createRoot(document.createElement('div'));
  const inputs = { apiClient: api, boundPool: [{ source: 'custom', assetId: 'other', name: '' }] as const };
  const on = { onBind: vi.fn(), onClose: vi.fn(), onOpenPoseStudio: vi.fn() };
  act(() => root.render(<PoseLibraryBindDialog {...inputs} currentFamily="" {...on} />));
  await pass();

  const runtime = getPoseMannequinRuntime(api);
  act(() => void runtime.upload([new File(['x'], 'a.png', { type: 'image/png' })]));
  await pass();
  vi.setSystemTime(Date.now() + 15 * 60_000);
  await pass();
  expect(runtime.getSnapshot()).toMatchObject({ processing: false, entries: [{ referenceAssetId: 'own' }] });
  act(() => root.unmount());
});
