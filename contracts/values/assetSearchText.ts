interface SearchedAsset {
  name: string;
  originalFileName: string;
  kind: string;
  source: string;
  tags?: readonly string[];
}

/** What the library's search boxes look in. The host searches the stored assets, the page a task's results. */
export const assetSearchText = (asset: SearchedAsset, taskId: unknown): string =>
  [asset.name, asset.originalFileName, taskId, asset.kind, asset.source, ...(asset.tags ?? [])]
    .join(' ')
    .toLowerCase();
