import type { EcommerceSetAsset, EcommerceSetItem } from '../legacy/ecommerceSetEntries';
import { stripRatioMentions } from '../legacy/ecommerceSetPrompts';

export const MAX_SET_REFERENCES = 5;

export const SET_REFERENCE_ROLES = {
  product: '商品图',
  reference: '参考图',
  scene: '场景参考',
  style: '风格参考',
  model: '模特参考',
} as const;
export type SetReferenceRole = keyof typeof SET_REFERENCE_ROLES;

/** An uploaded image that notes and prompts can name by its token, such as "@图片1". */
export interface EcommerceSetReference extends EcommerceSetAsset {
  id: string;
  label: string;
  role: SetReferenceRole;
  fileName: string;
  /** Stands for the picture wherever it is uploaded to, see `fileAddress`. */
  file: string;
  source: 'upload' | 'library';
  thumbnailUrl: string;
}

export type UnnumberedReference = Omit<EcommerceSetReference, 'token' | 'label'>;

/** Tokens follow the list order, so texts that name them must change with it. */
export const renumberReferences = (references: readonly UnnumberedReference[]): EcommerceSetReference[] =>
  references.map((reference, place) => ({
    ...reference,
    token: `@图片${place + 1}`,
    label: `图片${place + 1}`,
  }));

export function referenceAssetForm(reference: EcommerceSetReference): EcommerceSetAsset {
  const { token, asset_id, image_id, url, role, preview_url } = reference;
  return { token, ...(asset_id && { asset_id }), ...(image_id && { image_id }), url, role, preview_url };
}

function referenceMentionForm(reference: EcommerceSetReference) {
  const { token, ...asset } = referenceAssetForm(reference);
  return { token, label: reference.label, ...asset };
}

export const referenceRoleCounts = (references: readonly EcommerceSetReference[]): Record<string, number> =>
  Object.fromEntries(
    Object.keys(SET_REFERENCE_ROLES)
      .map((role) => [role, references.filter((reference) => reference.role === role).length] as const)
      .filter(([, count]) => count > 0),
  );

export const productTokens = (references: readonly EcommerceSetReference[]): string[] =>
  references.filter(({ role }) => role === 'product').map(({ token }) => token);

/** The distinct tokens of a text, in order of first appearance. */
export const promptReferenceTokens = (text: string): string[] => [...new Set(text.match(/@图片\d+/g))];

/** Skips tokens that name no reference. */
export const referencesByToken = (
  references: readonly EcommerceSetReference[],
  tokens: readonly string[],
): EcommerceSetReference[] =>
  tokens.flatMap((token) => references.find((reference) => reference.token === token) ?? []);

export interface EcommerceSetNotes {
  plain_text: string;
  mentions: ReturnType<typeof referenceMentionForm>[];
}

export function serializeNotes(
  text: string,
  references: readonly EcommerceSetReference[],
): EcommerceSetNotes {
  const lines = text.replaceAll('\u00a0', ' ').split('\n');
  const plainText = lines.map((line) => line.trimEnd()).join('\n');
  const mentioned = referencesByToken(references, promptReferenceTokens(plainText));
  return { plain_text: plainText.trim(), mentions: mentioned.map(referenceMentionForm) };
}

/** What decides an item's prompt, references and ratio when it is sent. */
export interface SetPlan {
  /** Holds for every image, whatever an analysis names. */
  ratio: string;
  items: readonly EcommerceSetItem[];
  references: readonly EcommerceSetReference[];
  /** Empty while the prompts are typed by hand. */
  analysisId: string;
  /** The prompts as the analysis gave them, by image index. */
  analysisPrompts: Readonly<Record<number, string>>;
}

function resolveItemReferences(plan: SetPlan, item: EcommerceSetItem, prompt: string): string[] {
  const mentions = promptReferenceTokens(prompt);
  const products = productTokens(plan.references);
  if (!plan.analysisId) return [...new Set([...products, ...mentions])];
  const isUnedited = item.prompt === plan.analysisPrompts[item.index];
  const named = mentions.length === 0 && isUnedited ? item.references : mentions;
  const lead = named.some((token) => products.includes(token)) ? [] : products.slice(0, 1);
  return [...new Set([...lead, ...named])];
}

/** The items as they are sent. Typed prompts go out unchanged; those of an analysis lose their ratios. */
export const submissionItems = (plan: SetPlan): EcommerceSetItem[] =>
  plan.items.map((item) => {
    const prompt = plan.analysisId ? stripRatioMentions(item.prompt) : item.prompt.trim();
    return { ...item, ratio: plan.ratio, prompt, references: resolveItemReferences(plan, item, prompt) };
  });

const sentTokens = (plan: SetPlan): Set<string> =>
  new Set(submissionItems(plan).flatMap(({ references }) => references));

export const unresolvedReferenceTokens = (plan: SetPlan): string[] =>
  [...sentTokens(plan)].filter((token) => !plan.references.some((reference) => reference.token === token));

/** The photos that are sent with no image. */
export function unusedReferenceTokens(plan: SetPlan): string[] {
  const sent = sentTokens(plan);
  return plan.references.map(({ token }) => token).filter((token) => !sent.has(token));
}
