import { createStore } from 'zustand/vanilla';
import { failureMessage } from '../../contracts/errors/failureMessage';
import type { HotProductFilter } from '../../contracts/hot-collector/HotProductFilter';
import type { Message } from '../ui/Tone';
import {
  type CollectorFilter,
  currentQuery,
  initialCollectorState,
  selectedBatch,
  todayText,
} from './CollectorState';
import { clearInCloud } from './clearInCloud';
import {
  cloudDeleteSummary,
  loadedText,
  PULL_FAILED,
  PULLING,
  pullResultText,
  retryResultText,
  success,
} from './collectorTexts';
import { HotCollectorClient, SIGN_IN_FIRST } from './HotCollectorClient';
import { facetFilter, readAllSorted, readFacets, readSortedPage } from './readLibrary';
import { type ExportFormat, exportFileName, hotProductsCsv, hotProductsJson } from './records/exportContent';
import type { HotProduct } from './records/HotProduct';

/** The collector page's store, for one login. It reads the local library, and deletes on the service first. */
export class Collector {
  readonly #store = createStore(initialCollectorState);
  readonly getState = this.#store.getState;
  readonly subscribe = this.#store.subscribe;
  readonly #set = this.#store.setState;
  readonly isLoggedIn: boolean;
  readonly #local: HotCollectorClient;
  readonly #cloud: HotCollectorClient;
  #isOpened = false;
  #latestLoad = 0;
  /** How the last action goes or went. It stays in front of what a load says. */
  #outcome: Message | undefined;
  /** Identifies the facet read that is running. */
  #facetKey = '';
  /** What the list shows; the filter may have been changed since. */
  #listed: { query: HotProductFilter; day: string } | null = null;

  constructor(accessToken: string) {
    this.isLoggedIn = accessToken !== '';
    this.#local = new HotCollectorClient({ accessToken, localOnly: true });
    this.#cloud = new HotCollectorClient({ accessToken });
    if (!this.isLoggedIn) this.#set({ status: { text: SIGN_IN_FIRST, tone: 'neutral' } });
  }

  /** Whenever the page is shown: the extension may have captured more meanwhile. False when nothing could be read. */
  show = async (): Promise<boolean> => {
    // A warning is about the list as it was then.
    const isOutdated = this.getState().loadFailed || this.#outcome?.tone === 'warning';
    await (this.#isOpened
      ? this.loadCollector(undefined, isOutdated ? undefined : this.#outcome)
      : this.#open());
    return !this.getState().loadFailed;
  };

  /** Loads, pulls once, and loads again, also after a failed pull. */
  async #open(): Promise<void> {
    this.#isOpened = true;
    void this.#refreshBridgeStatus();
    // A pull can take minutes, and the local library is there already.
    void this.loadCollector(1, { text: PULLING, tone: 'working' });
    if (!this.isLoggedIn) return;
    const outcome = await this.#pullFromCloud({ timeRange: '7d' }, '云端近 7 天没有新数据').catch((error) =>
      failureMessage(error, PULL_FAILED),
    );
    await this.loadCollector(undefined, outcome);
  }

  /** Of overlapping loads, only the latest is shown. */
  loadCollector(page = this.getState().page, outcome?: Message): Promise<void> {
    const load = ++this.#latestLoad;
    this.#outcome = outcome;
    const fallback =
      this.getState().products.length > 0 ? '读取爆款库失败，当前列表为上次结果' : '读取爆款库失败';
    return this.#run(fallback, async () => {
      const query = currentQuery(this.getState());
      const day = todayText();
      this.#set({ page, loadFailed: false, ...(outcome && { status: outcome }) });
      try {
        const [batches, list] = await Promise.all([
          this.#local.listBatches(query),
          readSortedPage(this.#local, query, page),
        ]);
        if (load !== this.#latestLoad) return;
        this.#listed = { query, day };
        this.#set({ ...list, batches: batches.items, status: loadedText(list.total, this.#outcome) });
        void this.#loadFacets(query, list.total);
      } catch (error) {
        if (load !== this.#latestLoad) return;
        this.#set({ loadFailed: true });
        throw error;
      }
    });
  }

  async refresh(): Promise<void> {
    await Promise.all([this.loadCollector(), this.#refreshBridgeStatus()]);
  }

  changeFilter(change: Partial<CollectorFilter>): void {
    this.#set(({ filter }) => ({ filter: { ...filter, ...change }, page: 1 }));
  }

  toggleSort(key: string): Promise<void> {
    const { sortBy, sortOrder } = this.getState().filter;
    this.changeFilter({ sortBy: key, sortOrder: key === sortBy && sortOrder === 'desc' ? 'asc' : 'desc' });
    return this.loadCollector(1);
  }

  showInDrawer(drawerProduct: HotProduct | null): void {
    this.#set({ drawerProduct });
  }

  /** Fetches everything that the service has. */
  pullAndReload(): Promise<void> {
    const pull = async () =>
      this.loadCollector(1, await this.#pullFromCloud({}, '云端暂无需要同步到本地的新数据'));
    return this.#run(PULL_FAILED, pull, PULLING);
  }

  retrySelectedBatchSync(): Promise<void> {
    const retry = async () => {
      const reply = await this.#local.retryCloudSync(this.getState().filter.batchId);
      await this.loadCollector(undefined, retryResultText(reply));
    };
    return this.#run('云端同步重试失败，本地数据已保留', retry, '正在重试云端同步，本地数据会继续保留');
  }

  /** Only in the local library. */
  deleteProductRecord({ id }: HotProduct): Promise<void> {
    return this.#run('删除商品记录失败', async () => {
      await this.#local.deleteProduct(id);
      if (this.getState().drawerProduct?.id === id) this.showInDrawer(null);
      await this.loadCollector(undefined, success('商品记录已删除'));
    });
  }

  deleteSelectedBatch(): Promise<void> {
    return this.#run('删除批次失败', async () => {
      const batch = selectedBatch(this.getState());
      if (!batch) throw new Error('请先在批次下拉框选择要删除的批次');
      const text = await this.#cloud.deleteBatch(batch.clientBatchId).then(
        () => '当前批次已从云端和本地删除',
        (error: Error) => {
          if (!error.message.includes('不存在')) throw error;
          return '当前批次云端无记录，本地已删除';
        },
      );
      await this.#local.deleteBatch(batch.id);
      // The user may have chosen another one meanwhile.
      if (this.getState().filter.batchId === batch.id) this.changeFilter({ batchId: '' });
      await this.#reloadAfterRemoval(text);
    });
  }

  /** Removes what the list shows. The user has agreed to `total` products. */
  clearFiltered(total: number): Promise<void> {
    return this.#run('清空失败，请稍后重试', async () => {
      if (!this.#listed) return;
      const { query, day } = this.#listed;
      const refuse = (change: string) =>
        this.loadCollector(1, { text: `${change}，未清空；请核对更新后的列表再操作`, tone: 'warning' });
      // "今天" means another day by now than the one that the user sees.
      if (day !== todayText()) return refuse('日期已变化');
      if (JSON.stringify(query) !== JSON.stringify(currentQuery(this.getState())))
        return refuse('筛选条件已变化');
      // The extension may have captured more since the list was read, and may capture more during the deletion.
      const beforeId = await this.#local.nextProductId();
      const present = await this.#local.listProducts({ ...query, page: 1, limit: 1 });
      if (present.total !== total) return refuse('商品数量已变化');
      const reply = await clearInCloud(this.#cloud, this.#local, { ...query, beforeId });
      await this.#local.clearProducts({ ...query, beforeId });
      await this.#reloadAfterRemoval(`当前筛选结果已从云端和本地清空，${cloudDeleteSummary(reply)}`);
    });
  }

  clearAll(): Promise<void> {
    return this.#run('清空全部失败，请稍后重试', async () => {
      const beforeId = await this.#local.nextProductId();
      const reply = await this.#cloud.clearAllProducts();
      await this.#local.clearProducts({ beforeId });
      this.changeFilter({ batchId: '' });
      await this.#reloadAfterRemoval(`全部爆款库已从云端和本地清空，${cloudDeleteSummary(reply)}`);
    });
  }

  exportProducts(format: ExportFormat): Promise<void> {
    const fileName = exportFileName(format);
    const save = async (): Promise<Message> => {
      const rows = await readAllSorted(this.#local, this.#listed?.query ?? currentQuery(this.getState()));
      if (rows.length === 0) return { text: '当前筛选条件下暂无可导出的爆款数据', tone: 'warning' };
      const content = format === 'csv' ? hotProductsCsv(rows) : hotProductsJson(rows);
      const { ok, path } = await orvanta.hotCollectorExportContent({ content, format, fileName });
      return ok ? success(`已导出 ${rows.length} 条到 ${path}`) : { text: '导出已取消', tone: 'neutral' };
    };
    return this.#run(
      '导出失败',
      async () => this.#report(await save()),
      '正在导出当前筛选条件下的全部爆款数据',
    );
  }

  /** Keeps the page busy during a step and shows its failure. */
  async #run(fallback: string, step: () => Promise<void>, progress?: string): Promise<void> {
    if (!this.isLoggedIn) return;
    this.#set(({ running }) => ({ running: running + 1 }));
    if (progress) this.#report({ text: progress, tone: 'working' });
    try {
      await step();
    } catch (error) {
      this.#report(failureMessage(error, fallback));
    } finally {
      this.#set(({ running }) => ({ running: running - 1 }));
    }
  }

  #report(status: Message): void {
    this.#outcome = status;
    this.#set({ status });
  }

  #reloadAfterRemoval(text: string): Promise<void> {
    this.showInDrawer(null);
    return this.loadCollector(1, success(text));
  }

  async #pullFromCloud(query: HotProductFilter, none: string): Promise<Message> {
    let outcome: Message | undefined;
    this.#set({ pull: 'running' });
    try {
      outcome = pullResultText(await this.#local.syncFromCloud(query), none);
      return outcome;
    } finally {
      this.#set({ pull: outcome && outcome.tone !== 'error' ? 'done' : 'due' });
    }
  }

  async #loadFacets(query: HotProductFilter, total: number): Promise<void> {
    const filter = facetFilter(query);
    const key = JSON.stringify([filter, total]);
    // Paging and sorting must not restart the read of a large library.
    if (key === this.#facetKey) return;
    this.#facetKey = key;
    const isWanted = () => key === this.#facetKey;
    const facets = await readFacets(this.#local, filter, isWanted).catch(() => null);
    if (!isWanted()) return;
    this.#facetKey = '';
    if (facets) this.#set({ facets });
  }

  async #refreshBridgeStatus(): Promise<void> {
    this.#set({ bridge: await orvanta.hotCollectorBridgeStatus().catch(() => null) });
  }
}
