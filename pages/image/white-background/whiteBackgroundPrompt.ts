const PROMPT =
  '将参考商品制作成纯白背景商品图，主体完整居中，保留商品外形、材质、颜色和细节，不添加其他物品。';

/** The model's prompt; `wish` is the user's description of the product. */
export const whiteBackgroundPrompt = (wish: string): string =>
  wish.trim() ? `${PROMPT}补充要求：${wish.trim()}` : PROMPT;
