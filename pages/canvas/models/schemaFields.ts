import type { CanvasEditorState, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';

export const RATIO_FIELDS = ['aspect_ratio', 'aspectRatio'];
export const RESOLUTION_FIELDS = ['resolution', 'size'];
export const DURATION_FIELDS = ['duration', 'duration_seconds'];
const COMMON_FIELDS = [...RATIO_FIELDS, ...RESOLUTION_FIELDS, ...DURATION_FIELDS, 'prompt'];

const PARAMS_PREFIX = 'params.';

export const isParamsField = (field: string): boolean => field.startsWith(PARAMS_PREFIX);

/** The name of a field's value in `params`. */
export const paramName = (field: string): string =>
  isParamsField(field) ? field.slice(PARAMS_PREFIX.length) : field;

export const isBooleanField = (route: CanvasModelRoute, field: string): boolean =>
  route.field_schema?.[field]?.type === 'boolean';

export const schemaFieldNames = (route: CanvasModelRoute): string[] =>
  Object.keys({ ...route.field_schema, ...route.enum_options });

/** The model's own fields that the user can set. */
export function schemaExtraFields(route: CanvasModelRoute): string[] {
  return schemaFieldNames(route).filter(
    (field) =>
      !COMMON_FIELDS.includes(field) &&
      (isBooleanField(route, field) || Boolean(route.enum_options?.[field]?.length)),
  );
}

/** A copy of the node's editor state without the extra fields that any of the models stores at the top level. */
export function stripSchemaFields(node: CanvasNode, models: readonly CanvasModelRoute[]): CanvasEditorState {
  const fields = node.type === 'video' ? models.flatMap(schemaExtraFields) : [];
  return Object.fromEntries(Object.entries(node.editor_state).filter(([name]) => !fields.includes(name)));
}

export function schemaFieldValue(state: CanvasEditorState, field: string): unknown {
  return isParamsField(field)
    ? state.params?.[paramName(field)]
    : (state.video_fields?.[field] ?? state[field]);
}

export function withSchemaField(state: CanvasEditorState, field: string, value: unknown): CanvasEditorState {
  return isParamsField(field)
    ? { ...state, params: { ...state.params, [paramName(field)]: value } }
    : { ...state, [field]: value, video_fields: { ...state.video_fields, [field]: value } };
}
