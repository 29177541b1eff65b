import { isRecord, text } from '../http/read';
import type { Tier } from '../state/Prices';
import { canvasFor, parseSize, type Size, tierOfSize } from './canvasFor';
import type { PicturePlan } from './PicturePlan';
import { gridOf } from './planGenerationV2';

/** The pictures that a body of the older routes asks for, and their tier. */
export function planLegacy(body: Record<string, unknown>): { pictures: PicturePlan[]; tier: Tier } {
  const { size, tier } = sizeOf(body);
  const params = isRecord(body.params) ? body.params : {};
  const prompt = text(
    body.prompt,
    body.user_requirements,
    body.prompt_text,
    params.商品名称,
    params.product_name,
  );
  const count = Math.min(12, Math.max(1, Math.trunc(Number(body.output_count)) || 1));
  const plan = {
    ...size,
    format: body.format === 'png' ? ('png' as const) : ('jpeg' as const),
    prompt,
    workflow: text(body.task_type, body.workspace),
    grid: gridOf(params),
  };
  return { tier, pictures: Array.from({ length: count }, (_, index) => ({ ...plan, number: index + 1 })) };
}

/** A size in pixels counts as it was sent; else the ratio's canvas at the tier that is named. */
function sizeOf(body: Record<string, unknown>): { size: Size; tier: Tier } {
  const named = [body.size, body.resolution, body.size_tier, body.aspectRatio, body.aspect_ratio].map(
    (value) => text(value),
  );
  const exact = named.map(parseSize).find((size) => size !== null);
  if (exact) return { size: exact, tier: tierOfSize(exact) };
  const tier = (named.find((value) => /^[124]K$/.test(value)) ?? '1K') as Tier;
  const ratio = named.find((value) => /^\d+:\d+$/.test(value)) ?? '1:1';
  return { size: canvasFor(ratio, tier), tier };
}
