import { workflowOf } from '../capabilities/checkBody';
import { readCapabilities } from '../capabilities/readCapabilities';
import { isRecord, text } from '../http/read';
import type { Tier } from '../state/Prices';
import { parseSize } from './canvasFor';
import type { Grid, PicturePlan } from './PicturePlan';

/** The tier that a checked body asks for, or its workflow's own. */
export const tierOfBody = (body: Record<string, unknown>): Tier =>
  (text(body.resolution) || (workflowOf(body) === 'buyer_show' ? '4K' : '1K')) as Tier;

/** The pictures that a checked generation-v2 body asks for, in the order of their outputs. */
export function planGenerationV2(body: Record<string, unknown>): PicturePlan[] {
  const workflow = workflowOf(body);
  const sizes = readCapabilities().models[0]?.resolution_aspect_ratio_sizes[tierOfBody(body)] ?? {};
  const plan = (number: number, ratio: string, prompt: string): PicturePlan => ({
    ...(parseSize(sizes[ratio] ?? '') ?? { width: 1024, height: 1024 }),
    format: body.format === 'png' ? 'png' : 'jpeg',
    prompt,
    number,
    workflow,
    grid: gridOf(body.params),
  });
  if (Array.isArray(body.items)) {
    return body.items
      .toSorted((a, b) => a.index - b.index)
      .map((item) => plan(item.index, item.ratio, item.prompt));
  }
  const prompt = text(body.prompt, body.user_requirements, [body.selling_points].flat().join(' '));
  const count = Number(body.output_count ?? 1);
  return Array.from({ length: count }, (_, index) =>
    plan(index + 1, text(body.aspect_ratio) || '1:1', prompt),
  );
}

/** The grid of a picture that holds several. */
export function gridOf(params: unknown): Grid | null {
  if (!isRecord(params)) return null;
  const rows = Number(params.slice_rows ?? 1);
  const columns = Number(params.slice_cols ?? 1);
  return rows * columns > 1 ? { rows, columns } : null;
}
