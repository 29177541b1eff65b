import type { CanvasEditorState } from '../../../contracts/canvas/CanvasDocument';
import { modelOptionsFor, qualityOptions } from '../models/modelOptionsFor';
import { isSchemaModel } from '../models/modelRoutes';
import type { NodeRequest } from './nodeRequest';

const IMAGE_RATIOS = ['auto', '1:1', '4:3', '3:4', '4:5', '9:16', '16:9', '3:2', '2:3', '21:9'];
const IMAGE_RESOLUTIONS = ['1K', '2K', '4K'];

export const optionLabel = (option: string): string => (option === 'auto' ? '自动' : option);

/** The choices that the inspector shows. Of an image model's lists it shows only the common values. */
export function offeredSettings({ node, model, settings }: NodeRequest) {
  const { ratios, resolutions, durations } = modelOptionsFor(node, model, settings.resolution ?? '');
  if (node.type === 'video') return { ratios, resolutions, durations, qualities: [] };
  return {
    ratios: IMAGE_RATIOS.filter((ratio) => ratios.includes(ratio)),
    resolutions: IMAGE_RESOLUTIONS.filter((resolution) => resolutions.includes(resolution)),
    durations,
    qualities: qualityOptions(model),
  };
}

/** Keeps the ratio when the new resolution offers it. */
export function withResolution(
  { node, model, settings }: NodeRequest,
  resolution: string,
): CanvasEditorState {
  const { ratios } = modelOptionsFor(node, model, resolution);
  const ratio = settings.aspect_ratio ?? '';
  const aspect_ratio = ratios.includes(ratio) ? ratio : (ratios[0] ?? '');
  // The last run's `size` would be read before the new resolution.
  return { ...settings, resolution, aspect_ratio, size: '' };
}

export function settingsSummary(request: NodeRequest): string {
  const { node, model, settings, form } = request;
  const { ratios, resolutions, qualities } = offeredSettings(request);
  const ratio = optionLabel(form.ratio) || '—';
  const joined = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(' · ');
  if (node.type !== 'video')
    return joined(ratio, joined(form.resolution, qualities.length > 0 && settings.quality) || '—');
  const hasSound =
    !isSchemaModel(node, model) || Boolean(model?.field_schema?.generate_audio ?? model?.field_schema?.sound);
  return joined(
    `${settings.duration_seconds ?? '—'} 秒`,
    resolutions.length > 0 && (form.resolution || '—'),
    ratios.length > 0 && ratio,
    hasSound && (settings.generate_audio === true || settings.sound === true ? '有声' : '静音'),
  );
}
