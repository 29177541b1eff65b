import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { asArray } from '../../../contracts/values/records';
import { isSchemaModel, isUsableModel, WORKFLOW_MODEL_KEY } from './modelRoutes';

export interface CanvasModelOptions {
  resolutions: string[];
  ratios: string[];
  counts: number[];
  durations: number[];
}

const MAX_IMAGE_COUNT = 4;
const MAX_DURATION_SPAN = 120;

const texts = (values: unknown): string[] =>
  asArray(values).filter((value): value is string => typeof value === 'string' && value !== '');

const isPositiveWhole = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0;

const range = (first: number, last: number): number[] =>
  Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => first + index);

function availableWorkflow(route: CanvasModelRoute, count: number) {
  const id = count > 1 ? 'multi_image' : 'poster';
  return route.workflows?.find((workflow) => workflow.id === id && workflow.available === true);
}

function classicDurations({ limits }: CanvasModelRoute): number[] {
  const seconds = limits?.duration_seconds;
  if (Array.isArray(seconds)) return seconds.filter(isPositiveWhole);
  const { min, max } = seconds ?? {};
  return isPositiveWhole(min) && isPositiveWhole(max) && max - min <= MAX_DURATION_SPAN
    ? range(min, max)
    : [];
}

/** What a model offers a node. Only the workflow model's lists depend on the resolution and the count. */
export function modelOptionsFor(
  node: CanvasNode,
  route: CanvasModelRoute | undefined,
  resolution: string,
  count = 1,
): CanvasModelOptions {
  if (!isUsableModel(node, route)) return { resolutions: [], ratios: [], counts: [], durations: [] };
  const isVideo = node.type === 'video';
  const most = Number(route.limits?.max_generate_count ?? 1);
  const counts = isPositiveWhole(most) ? range(1, isVideo ? 1 : Math.min(most, MAX_IMAGE_COUNT)) : [];

  if (isSchemaModel(node, route)) {
    const allowed = route.enum_options ?? {};
    return {
      resolutions: texts(allowed.resolution ?? allowed.size),
      ratios: texts(allowed.aspect_ratio ?? allowed.aspectRatio),
      counts,
      durations: asArray(allowed.duration ?? allowed.duration_seconds).filter(
        (seconds): seconds is number => typeof seconds === 'number' && seconds > 0,
      ),
    };
  }
  if (route.key === WORKFLOW_MODEL_KEY) {
    const tiers =
      availableWorkflow(route, count)?.resolution_options?.filter((tier) => tier.available === true) ?? [];
    const sizes = tiers.find((tier) => tier.resolution === resolution)?.aspect_ratio_sizes ?? {};
    return {
      resolutions: tiers.map((tier) => tier.resolution),
      ratios: Object.keys(sizes).filter((ratio) => sizes[ratio]),
      counts: counts.filter((each) => availableWorkflow(route, each)),
      durations: [],
    };
  }
  return {
    resolutions: texts(isVideo ? route.resolutions : (route.resolutions ?? route.sizes)),
    ratios: texts(route.aspect_ratios),
    counts,
    durations: isVideo ? classicDurations(route) : [],
  };
}

export function qualityOptions(route: CanvasModelRoute | undefined): string[] {
  if (!route?.request_fields?.includes('quality')) return [];
  return texts(route.limits?.quality_options ?? route.limits?.qualities);
}
