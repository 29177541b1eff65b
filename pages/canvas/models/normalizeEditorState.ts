import type { CanvasEditorState, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { modelOptionsFor } from './modelOptionsFor';
import { isSchemaModel, isUsableModel, WORKFLOW_MODEL_KEY } from './modelRoutes';
import { schemaExtraFields, schemaFieldValue, stripSchemaFields, withSchemaField } from './schemaFields';

function storedResolution(node: CanvasNode, route: CanvasModelRoute | undefined, key: string) {
  const { size, resolution } = node.editor_state;
  if (node.type === 'image' && key !== WORKFLOW_MODEL_KEY) return size || resolution;
  return isSchemaModel(node, route) ? (resolution ?? size) : resolution;
}

/** Gives each extra field of the model its default, unless the state holds a value. */
function withSchemaDefaults(state: CanvasEditorState, route: CanvasModelRoute): CanvasEditorState {
  return schemaExtraFields(route).reduce((filled, field) => {
    const value = schemaFieldValue(filled, field) ?? route.field_schema?.[field]?.default;
    return value === undefined ? filled : withSchemaField(filled, field, value);
  }, state);
}

/**
 * The node's editor state with every setting filled in. Keeping the model keeps stored values, also those that are no
 * longer offered; a new model keeps only a resolution and a ratio that it offers.
 */
export function normalizeEditorState(
  node: CanvasNode,
  models: readonly CanvasModelRoute[],
  newModelKey?: string,
): CanvasEditorState {
  const isSwitch = newModelKey !== undefined;
  const usable = models.filter((route) => isUsableModel(node, route));
  const start = isSwitch ? stripSchemaFields(node, models) : node.editor_state;
  const key = newModelKey ?? (start.logical_model_key || usable[0]?.key || '');
  const route = usable.find((model) => model.key === key);
  const count = isSwitch ? 1 : (start.generate_count ?? 1);
  const kept = (value: string | undefined, offered: string[]) =>
    isSwitch && !offered.includes(value ?? '') ? undefined : value;

  const { resolutions, durations } = modelOptionsFor(node, route, '', count);
  const resolution = kept(storedResolution(node, route, key), resolutions) ?? resolutions[0] ?? '';
  const { ratios } = modelOptionsFor(node, route, resolution, count);
  const state: CanvasEditorState = {
    ...start,
    logical_model_key: key,
    resolution,
    // `size` is read first, so the former model's value must not outlive a switch.
    ...(isSwitch && start.size ? { size: '' } : {}),
    aspect_ratio: kept(start.aspect_ratio, ratios) ?? (ratios.includes('1:1') ? '1:1' : (ratios[0] ?? '')),
    quality: isSwitch ? undefined : start.quality,
    generate_count: count,
  };
  if (node.type !== 'video') return state;

  state.duration_seconds = (isSwitch ? undefined : start.duration_seconds) ?? durations[0];
  const filled =
    route && isSchemaModel(node, route)
      ? withSchemaDefaults(
          isSwitch ? { ...state, generate_audio: undefined, params: {}, video_fields: {} } : state,
          route,
        )
      : { ...state, generate_audio: !isSwitch && start.generate_audio };
  return { ...filled, generate_audio: filled.generate_audio === true };
}
