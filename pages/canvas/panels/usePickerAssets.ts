import { useEffect, useState } from 'react';
import type { LocalAssetFilter } from '../../../contracts/bridge/assetChannels';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { useSelector } from '../../base/useSelector';
import { AssetPages } from '../../library/AssetPages';
import { importIntoAssetLibrary } from '../../library/localAssets';

/** The local library as the asset picker lists it, with an import that stores files under the given asset type. */
export function usePickerAssets(filter: LocalAssetFilter, importType: string) {
  const [pages] = useState(() => new AssetPages());
  const { filter: listedFilter, error: listError, ...list } = useSelector(pages);
  const [importing, setImporting] = useState(false);
  const [error, setError] = useState('');

  useEffect(() => void pages.show(filter), [pages, filter]);

  async function importFiles() {
    setImporting(true);
    setError('');
    try {
      const { canceled, errors } = await importIntoAssetLibrary({ type: importType, tags: ['创作画布'] });
      if (!canceled) {
        setError(errors.map((text) => failureMessage(text, '导入失败').text).join('；'));
        await pages.reload();
      }
    } catch (failure) {
      setError(failureMessage(failure, '导入失败').text);
    }
    setImporting(false);
  }

  const loading = !listedFilter && !listError;
  const view = JSON.stringify(listedFilter);
  return {
    ...list,
    view,
    loading,
    loadMore: pages.loadMore,
    importing,
    error: listError || error,
    importFiles,
  };
}
