import { useCallback, useEffect, useState } from 'react';
import { libraryFailureText } from '../../library/libraryFailureText';
import { importIntoAssetLibrary, type LocalAssetItem, loadLocalAssets } from '../../library/localAssets';

/** The local library as the asset picker lists it, with an import that stores files under the given asset type. */
export function usePickerAssets(importType: string) {
  const [items, setItems] = useState<readonly LocalAssetItem[]>([]);
  const [loading, setLoading] = useState(true);
  const [importing, setImporting] = useState(false);
  const [error, setError] = useState('');

  const load = useCallback(async () => {
    setLoading(true);
    try {
      setItems((await loadLocalAssets({ kind: 'all' })).items);
    } catch (failure) {
      setError(libraryFailureText(failure, '读取本地资产库失败'));
    }
    setLoading(false);
  }, []);
  useEffect(() => void load(), [load]);

  async function importFiles() {
    setImporting(true);
    setError('');
    try {
      const { canceled, errors } = await importIntoAssetLibrary({ type: importType, tags: ['创作画布'] });
      if (!canceled) {
        setError(errors.map((text) => libraryFailureText(text, '导入失败')).join('；'));
        await load();
      }
    } catch (failure) {
      setError(libraryFailureText(failure, '导入失败'));
    }
    setImporting(false);
  }

  return { items, loading, importing, error, importFiles };
}
