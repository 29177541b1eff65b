import type { BridgeHttpResult } from '../../contracts/bridge/cloudChannels';
import { isRefusedReply } from '../../contracts/errors/isRefusedReply';
import { collectorPayload, listFromPayload } from '../../contracts/hot-collector/collectorPayload';
import { HOT_PRODUCT_FIELD_NAMES } from '../../contracts/hot-collector/fieldNames';
import {
  type HotProductFilter,
  hotProductFilterParams,
} from '../../contracts/hot-collector/HotProductFilter';
import { recordText, textList } from '../../contracts/values/fieldText';
import { asPlainObject, recordsIn } from '../../contracts/values/records';
import { API_BASE_URL } from '../api/transport/pageRoute';
import { aliasReader } from './records/aliasReader';
import { parseHotProduct } from './records/HotProduct';
import { parseHotProductBatch } from './records/HotProductBatch';
import { parseCreatedPluginToken, parsePluginToken } from './records/PluginTokenRecord';

const PRODUCTS = '/client/hot-products';
const PLUGIN_TOKENS = '/client/hot-collector/plugin-tokens';
const HOT_PRODUCT_QUERY_MAX_LIMIT = 100;
const CLOUD_TIMEOUT_MS = 12_000;

export const SIGN_IN_FIRST = '请先登录Orvanta';

interface ClientOptions {
  accessToken: string;
  /** Served by the host's library in place of the service. */
  localOnly?: boolean;
  baseUrl?: string;
}

function hotProductQuery(filter: HotProductFilter, paging = true): string {
  const limit = Math.min(HOT_PRODUCT_QUERY_MAX_LIMIT, Math.max(1, filter.limit || 50));
  const page = Math.max(1, filter.page || 1);
  const pageParams = paging ? Object.entries({ limit: String(limit), page: String(page) }) : [];
  return String(new URLSearchParams([...pageParams, ...hotProductFilterParams(filter)]));
}

function hotProductExportUrl(baseUrl: string, filter: HotProductFilter, format: string): string {
  const query = new URLSearchParams([...hotProductFilterParams(filter), ['format', format]]);
  return `${baseUrl}${PRODUCTS}/export?${query}`;
}

const payloadTotal = (reply: unknown, count: number): number =>
  Number(aliasReader(collectorPayload(reply))(HOT_PRODUCT_FIELD_NAMES.total)) || count;

const batchPath = (id: string) => `${PRODUCTS}/batches/${encodeURIComponent(id)}`;

/** The same operations on the local library or on the service. It never retries. */
export class HotCollectorClient {
  readonly baseUrl: string;
  readonly #options: ClientOptions;

  constructor(options: ClientOptions) {
    this.baseUrl = (options.baseUrl ?? API_BASE_URL).replace(/\/+$/, '');
    this.#options = options;
  }

  listBatches = (filter: HotProductFilter) =>
    this.#list(`${PRODUCTS}/batches`, 'batches', filter, parseHotProductBatch);
  listProducts = (filter: HotProductFilter) => this.#list(PRODUCTS, 'products', filter, parseHotProduct);
  deleteBatch = (id: string) => this.#request('DELETE', batchPath(id));
  retryCloudSync = (id: string) => this.#request('POST', `${batchPath(id)}/cloud-sync`);
  syncFromCloud = (query: HotProductFilter) =>
    this.#request('POST', `${PRODUCTS}/cloud-to-local-sync`, { query });
  deleteProduct = (id: string) => this.#request('DELETE', `${PRODUCTS}/${encodeURIComponent(id)}`);
  clearProducts = (filter: HotProductFilter) =>
    this.#request('DELETE', `${PRODUCTS}?${hotProductQuery(filter, false)}`);
  clearAllProducts = () => this.#request('DELETE', PRODUCTS);
  /** Only in the local library: the serial number of the next product that it stores. */
  nextProductId = async () => recordText(await this.#request('GET', `${PRODUCTS}?limit=1`), ['next_id']);

  /**
   * Only in the local library: the batches of what a filter lists, by their ids on the service. `productUrls` name the
   * listed products of a batch that has others.
   */
  listMatchedBatches = async (filter: HotProductFilter) => {
    const reply = await this.#request('GET', `${PRODUCTS}/matched-batches?${hotProductQuery(filter, false)}`);
    const batches = recordsIn(asPlainObject(reply).batches).map((batch) => ({
      batchId: recordText(batch, ['client_batch_id']),
      productUrls: batch.product_urls ? textList(batch.product_urls) : undefined,
    }));
    // Without an id, the service would clear all batches.
    return batches.filter(({ batchId }) => batchId);
  };

  listPluginTokens = async () =>
    listFromPayload(await this.#request('GET', PLUGIN_TOKENS), ['tokens', 'items', 'data', 'results']).map(
      parsePluginToken,
    );

  createPluginToken = async (name: string) =>
    parseCreatedPluginToken(await this.#request('POST', PLUGIN_TOKENS, { name }));

  revokePluginToken = (id: string) => this.#request('DELETE', `${PLUGIN_TOKENS}/${encodeURIComponent(id)}`);

  /** With `exportHeaders`, the request for `orvanta.hotCollectorExport`. */
  exportUrl = (filter: HotProductFilter, format: string) => hotProductExportUrl(this.baseUrl, filter, format);

  exportHeaders = () => ({ Authorization: `Bearer ${this.#options.accessToken}` });

  async #list<Item>(
    path: string,
    key: string,
    filter: HotProductFilter,
    parse: (value: unknown, index: number) => Item,
  ) {
    const reply = await this.#request('GET', `${path}?${hotProductQuery(filter)}`);
    const items = listFromPayload(reply, [key, 'items', 'data', 'results']).map(parse);
    return { items, total: payloadTotal(reply, items.length) };
  }

  async #request(method: string, path: string, body?: object): Promise<unknown> {
    const { accessToken, localOnly } = this.#options;
    if (!accessToken) throw new Error(SIGN_IN_FIRST);
    const result = await this.#send(method, path, body);
    if (!result) {
      throw new Error(
        localOnly ? '本地爆款库通道不可用，请重启软件后重试' : '云端请求通道不可用，请重启软件后重试',
      );
    }
    const payload = parseBody(result.body);
    if (result.ok && (localOnly || !isRefusedReply(payload))) return payload;
    throw new Error(
      recordText(
        payload,
        ['detail', 'message', 'reason', 'error'],
        result.statusText || `云端接口返回 ${result.status}`,
      ),
    );
  }

  #send(method: string, path: string, body?: object): Promise<BridgeHttpResult> | undefined {
    const { accessToken, localOnly } = this.#options;
    if (localOnly) return globalThis.orvanta?.hotCollectorLocalRequest({ method, path, body });
    return globalThis.orvanta?.apiRequest({
      url: this.baseUrl + path,
      method,
      headers: {
        Authorization: `Bearer ${accessToken}`,
        ...(body && { 'Content-Type': 'application/json' }),
      },
      body: body && JSON.stringify(body),
      timeoutMs: CLOUD_TIMEOUT_MS,
    });
  }
}

function parseBody(text: string): unknown {
  try {
    return JSON.parse(text || '{}');
  } catch {
    throw new Error('云端返回的内容无法识别，请稍后重试');
  }
}
