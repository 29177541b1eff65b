import {
  buildBuyerShowMotherPrompt,
  buildDetailMotherPrompt,
  buildProductMainMotherPrompt,
} from '../../../contracts/legacy/collagePrompts';
import {
  combinedProductPrompt,
  paramValue,
  productMainPromptChunksFromValues,
  productPromptModeFromParams,
  promptChunksFromValues,
} from '../../../contracts/legacy/formFields';
import type { GenerationOrder } from './GenerationOrder';

function productPrompts({ prompt, params }: GenerationOrder): string[] {
  const mode = productPromptModeFromParams(params);
  if (mode === 'combined') return [combinedProductPrompt(prompt, params)].filter(Boolean);
  const chunks = productMainPromptChunksFromValues(prompt, params);
  return mode === 'auto' ? chunks : Array.from({ length: 4 }, (_, index) => chunks[index] ?? '');
}

/** The model's prompt: the description of a collage, or the user's own text for a single result. */
export function generationPrompt(order: GenerationOrder, outputRatio: string): string {
  const { page, businessMode, prompt, params, detailCount } = order;
  const field = (label: string) => paramValue(params, label);
  const productHint = field('商品名称') || field('商品类型');
  switch (page) {
    case 'product':
      return buildProductMainMotherPrompt({
        productHint,
        sellingPoints: field('核心卖点'),
        outputRatio,
        businessMode,
        platform: field('目标平台'),
        promptMode: productPromptModeFromParams(params),
        manualPrompts: productPrompts(order),
      });
    case 'detail':
      return buildDetailMotherPrompt({
        productHint,
        detailCount,
        outputRatio,
        manualPrompts: promptChunksFromValues(prompt, params),
      });
    case 'buyer_show':
      return buildBuyerShowMotherPrompt({
        productName: field('商品名称'),
        category: field('商品类型'),
        scene: field('图片说明'),
        outputRatio,
        businessMode,
        userRequirements: prompt,
      });
    default:
      return prompt;
  }
}
