import { useEffect, useMemo } from 'react';
import type { ApiClient } from '../../api/ApiClient';
import { currentAccountScope } from '../../base/accountScope';
import { useHandler } from '../../ui/useHandler';
import {
  type CanvasDocumentOptions,
  type CanvasDocumentStore,
  createCanvasDocument,
} from './createCanvasDocument';

/** Opens the store of a canvas while the caller is mounted. It renders nothing again; read it with `useSelector`. */
export function useCanvasDocument(
  apiClient: ApiClient,
  canvasId: string,
  { businessMode, onQuotaChanged }: CanvasDocumentOptions = {},
): CanvasDocumentStore {
  const scope = currentAccountScope();
  const reportQuota = useHandler(() => onQuotaChanged?.());
  // biome-ignore lint/correctness/useExhaustiveDependencies: a store belongs to one sign-in
  const store = useMemo(
    () => createCanvasDocument(apiClient, canvasId, { businessMode, onQuotaChanged: reportQuota }),
    [apiClient, canvasId, businessMode, reportQuota, scope],
  );
  useEffect(() => {
    void store.open();
    return store.close;
  }, [store]);
  return store;
}
