import { useRef, useState } from 'react';
import { safeUserMessage } from '../../../contracts/errors/safeUserMessage';
import type { ApiClient } from '../../api/ApiClient';
import { currentAccountScope } from '../../base/accountScope';
import { announce, announced } from '../../base/announce';
import type { Missing } from '../../forms/useMissingField';
import { noMessage } from '../../ui/Tone';
import { copyFailure } from './copyFailure';
import {
  type ContentDraft,
  type ContentResult,
  defaultContentDraft,
  generateContent,
} from './generateContent';
import { storeAgentCopy, storedAgentCopy } from './storedCopy';
import { usePaidText } from './usePaidText';

function missingField(draft: ContentDraft): Missing | undefined {
  const { productName, category, sellingPoints, requirement } = draft;
  if (!productName.trim() && !category.trim())
    return { text: '请填写商品名称或商品类目', field: 'productName' };
  return sellingPoints.trim() || requirement.trim()
    ? undefined
    : { text: '请填写核心卖点或内容需求', field: 'sellingPoints' };
}

export function useContentAgent(apiClient: Pick<ApiClient, 'generateContentPackage'>) {
  const [draft, setDraft] = useState(defaultContentDraft);
  const [result, setResult] = useState(() => storedAgentCopy<ContentResult>());
  const [message, setMessage] = useState(noMessage);
  const { isBusy: busy, write, noteText } = usePaidText(setMessage, useRef(0));

  async function request(): Promise<void> {
    const scope = currentAccountScope();
    setMessage(noMessage);
    announce('AI 文案：正在生成文案');
    try {
      const content = await generateContent(apiClient, draft);
      storeAgentCopy(content, scope);
      setResult(content);
      noteText();
      setMessage(
        announced('AI 文案', { text: safeUserMessage(content.rawMessage, '内容已生成'), tone: 'success' }),
      );
    } catch (error) {
      setMessage(announced('AI 文案', copyFailure(error)));
    }
  }

  return {
    draft,
    result,
    busy,
    message,
    missing: missingField(draft),
    patchDraft: (fields: Partial<ContentDraft>) => setDraft((current) => ({ ...current, ...fields })),
    submit: () => write(request),
  };
}
