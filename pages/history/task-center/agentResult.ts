import { safeHttpUrl } from '../../../contracts/values/addresses';
import { isNonBlankText, recordText } from '../../../contracts/values/fieldText';
import { asArray, asPlainObject } from '../../../contracts/values/records';
import { labelTable } from './taskVocabulary';

export interface AgentResultFile {
  key: string;
  name: string;
  url: string;
  /** A source is the collage from which the finished images were cut. */
  kind: 'result' | 'source';
  size?: number;
}

const ACTIVE =
  /^(?:queued|waiting_device|claimed|reserved|dispatching|submitted|processing|processing_result|running|uploading|saving)$/;

export const isAgentRequestActive = (status: unknown): boolean =>
  typeof status === 'string' && ACTIVE.test(status);

export function agentResultText(result: unknown): string {
  const data = asPlainObject(asPlainObject(result).data);
  const fields = Object.keys(data).length > 0 ? data : asPlainObject(result);
  const section = (label: string, field: string) => {
    const lines = asArray(fields[field]).filter(isNonBlankText);
    return lines.length > 0 ? [`${label}：`, ...lines].join('\n') : '';
  };
  const parts = [
    section('标题', 'title_options'),
    ...['title', 'text', 'body', 'content'].map((field) => fields[field]),
    section('话题', 'topics'),
    section('配图建议', 'image_text_suggestions'),
    section('内容提示', 'risk_warnings'),
  ];
  return [...new Set(parts.filter(isNonBlankText))].join('\n\n');
}

export function agentResultFiles(result: unknown): AgentResultFile[] {
  const fields = asPlainObject(result);
  const processing = asPlainObject(fields.processing);
  const isSliced = asPlainObject(fields.result_processing).kind === 'grid_slice';
  const files = new Map<string, AgentResultFile>();
  const add = (entries: unknown[], kind: AgentResultFile['kind'] = 'result') => {
    for (const entry of entries) {
      const file = typeof entry === 'string' ? { url: entry } : asPlainObject(entry);
      const name = recordText(file, ['relative_path', 'name']);
      const url = safeHttpUrl(file.url) || safeHttpUrl(recordText(file, ['result_url']));
      const key = url || `${recordText(file, ['directory_id'])}/${name}`;
      const { size } = asPlainObject(file);
      const isSized = typeof size === 'number' && Number.isFinite(size) && size >= 0;
      if ((name || url) && !files.has(key))
        files.set(key, { key, name, url, kind, ...(isSized && { size }) });
    }
  };
  add([result]);
  add(['files', 'outputs', 'images', 'items', 'result_urls'].flatMap((field) => asArray(fields[field])));
  add(['video_url', 'audio_url', 'voice_url', 'background_url', 'image_url'].map((field) => fields[field]));
  if (!isSliced || !recordText(processing.source, ['relative_path'])) {
    add(asArray(fields.image_urls), isSliced ? 'source' : 'result');
  }
  if (isSliced) {
    add(asArray(processing.files));
    add([processing.source], 'source');
  }
  return [...files.values()];
}

const SLICING_TEXTS = labelTable({
  completed: '成品已保存，生成原图同时保留。',
  failed: '生成原图已保留，成品尚未完整保存。',
  unknown: '生成原图已保留，成品保存结果待核对。',
  waiting_device: '生成已完成，等待软件连接以保存成品。',
});

const REQUEST_TEXTS = labelTable({
  completed: '任务已完成。',
  unknown: '结果尚待核对，原任务已保留。',
  failed: '本次任务未完成，请检查输入后再操作。',
});

export function agentResultStatusText(request: unknown): string {
  const processing = asPlainObject(asPlainObject(asPlainObject(request).result).result_processing);
  return processing.kind === 'grid_slice'
    ? (SLICING_TEXTS.get(recordText(processing, ['status'])) ?? '生成已完成，正在保存成品。')
    : (REQUEST_TEXTS.get(recordText(request, ['status'])) ?? '结果尚未就绪，任务会在后台继续处理。');
}
