import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { describeCopywritingError } from '../../../contracts/errors/describeHttpError';
import { contentFieldText } from '../../../contracts/values/fieldText';
import { isSuccessCode } from '../../../contracts/values/isSuccessCode';
import { asPlainObject, type PlainRecord, record } from '../../../contracts/values/records';
import { taskIdFromResponse } from '../../api/taskReply';

export interface ContentTexts {
  /** The first is the main title. */
  readonly titleOptions: readonly string[];
  readonly body: string;
  readonly topics: readonly string[];
  readonly imageTextSuggestions: readonly string[];
  readonly riskWarnings: readonly string[];
}

export interface ContentPackage extends ContentTexts {
  readonly chargedPoints: string;
  readonly estimatedPoints: string;
  readonly taskId: string;
}

const toTextList = (value: unknown): string[] => [value].flat().map(contentFieldText).filter(Boolean);

/** The texts are in the reply's `data` when it has one; everything else is at its top level. */
export function contentSource(reply: unknown): PlainRecord {
  const top = asPlainObject(reply);
  return Array.isArray(top.data) ? {} : (record(top.data) ?? top);
}

/**
 * A failed status or code alone doesn't refuse a reply that brought content. One without content that names no task isn't
 * the service's.
 */
export function assertContentReply(reply: unknown, hasContent: boolean, fallback = '文案生成失败'): void {
  const { success, status, code, message, msg, error, reason } = asPlainObject(reply);
  const hasFailed = success === false || /fail/i.test(contentFieldText(status)) || !isSuccessCode(code);
  if (success === false || (!hasContent && (hasFailed || !taskIdFromResponse(reply)))) {
    const isExplained = hasFailed && contentFieldText(message ?? msg ?? error ?? reason) !== '';
    throw new ApiRequestError(200, reply, isExplained ? describeCopywritingError(200, reply) : fallback);
  }
}

export const hasContentTexts = (texts: ContentTexts): boolean =>
  Object.values(texts).some(({ length }) => length > 0);

export function parseContentPackage(reply: unknown): ContentPackage {
  const top = asPlainObject(reply);
  const source = contentSource(reply);
  const texts: ContentTexts = {
    titleOptions: toTextList(source.title_options ?? source.titleOptions),
    body: contentFieldText(source.body),
    topics: toTextList(source.topics),
    imageTextSuggestions: toTextList(source.image_text_suggestions ?? source.imageTextSuggestions),
    riskWarnings: toTextList(source.risk_warnings ?? source.riskWarnings),
  };
  assertContentReply(reply, hasContentTexts(texts));
  return {
    ...texts,
    chargedPoints: contentFieldText(top.charged_points ?? top.chargedPoints),
    estimatedPoints: contentFieldText(
      top.estimated_points ?? top.estimatedPoints ?? source.estimated_points ?? source.estimatedPoints,
    ),
    taskId: contentFieldText(top.task_id ?? top.taskId),
  };
}

export const hashtagTopics = (topics: readonly string[]): string[] =>
  topics.map((topic) => topic.trim().replace(/^#?/, '#'));

/** Labelled blocks with a blank line between them; those without a text are left out. */
export const joinBlocks = (blocks: readonly (readonly [label: string, text: string])[]): string =>
  blocks.flatMap(([label, text]) => (text ? label + text : [])).join('\n\n');

export const formatContentCopyAll = (content: ContentTexts, isDouyin: boolean): string =>
  joinBlocks([
    [isDouyin ? '抖音图文' : '小红书笔记', '文案'],
    ['标题建议：\n', content.titleOptions.join('\n')],
    ['正文文案：\n', content.body],
    ['话题标签：\n', hashtagTopics(content.topics).join(' ')],
    ['图片页文字建议：\n', content.imageTextSuggestions.join('\n')],
    ['风险提示：\n', content.riskWarnings.join('\n')],
  ]);
