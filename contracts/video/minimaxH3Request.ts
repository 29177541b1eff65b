/*
 * Checks a complete MiniMax H3 draft against its capability and builds the request body from it.
 * The form can call the validation alone to get all problems together; the builder runs the same
 * validation without the allowance for local files and throws if anything is found. After that,
 * the route decides the member names and the form of the business mode, while the capability's
 * material contract decides how materials are laid out.
 */
import { wireBusinessMode } from '../values/businessMode';
import { asPlainObject, type PlainRecord } from '../values/records';
import { DraftProblems, type DraftValidation } from './DraftProblems';
import { ensure, ensureRequestId } from './ensure';
import {
  H3_REASONS,
  isH3Enabled,
  isMinimaxH3Duration,
  isV2Route,
  MINIMAX_H3_MODEL_ID,
  type MinimaxH3Capability,
  minimaxH3Capability,
} from './minimaxH3';
import {
  checkH3Materials,
  type H3CheckOptions,
  type H3Material,
  type H3MaterialMode,
  materialReference,
  readMaterials,
} from './minimaxH3Materials';
import { H3_IMAGE_ROLES, H3_RATIOS, H3_RESOLUTIONS, hasAgreedDefaults } from './minimaxH3Schema';

export interface MinimaxH3Draft {
  prompt: string;
  duration: number;
  resolution: string;
  ratio: string;
  materialMode: H3MaterialMode;
  materials: H3Material[];
}

export interface MinimaxH3RequestInput {
  /** Absent for the legacy route. */
  generationRoute?: 'v2';
  capability: unknown;
  businessMode: string;
  clientRequestId: string;
  draft: MinimaxH3Draft;
}

/**
 * Reads the switches from the raw capability, because the parsed one keeps just the first reason
 * and would hide the others.
 */
function checkCapability(
  problems: DraftProblems,
  capability: PlainRecord,
  parsed: MinimaxH3Capability,
): void {
  if (!isH3Enabled(capability)) problems.add('capability_disabled', H3_REASONS.disabled);
  if (capability.available !== true) problems.add('capability_unavailable', H3_REASONS.unavailable);
  if (!isV2Route(capability) && capability.supports_video_input !== false) {
    problems.add('capability_video_input_invalid', H3_REASONS.inputs);
  }
  if (parsed.pointsPerSecond === null) problems.add('capability_missing_unit_price', H3_REASONS.price);
  // The parsed capability has no validity flag, so the defaults and the contract are tested
  // directly. Other schema faults are left to the check that follows.
  if (!hasAgreedDefaults(parsed.defaults) || !parsed.materialContract) {
    problems.add('capability_contract_invalid', H3_REASONS.schema);
  }
  // Catches a reason that has no code of its own, such as an `offline` status. It relies on the
  // collector holding nothing but capability problems so far, so this function must run before the
  // draft is checked.
  if (parsed.disabledReason && problems.validation.valid)
    problems.add('capability_contract_invalid', parsed.disabledReason);
}

/** Every problem of a MiniMax H3 form at once. Never throws. */
export function validateMinimaxH3Draft(
  capability: unknown,
  value: unknown,
  options: H3CheckOptions = {},
): DraftValidation {
  const problems = new DraftProblems();
  const parsed = minimaxH3Capability(capability);
  // A missing capability does not end the check, so the user still sees the problems of the draft
  // itself.
  if (parsed) checkCapability(problems, asPlainObject(capability), parsed);
  else problems.add('capability_missing', '服务端未提供 MiniMax H3 能力');

  const draft = asPlainObject(value);
  if (typeof draft.prompt !== 'string' || draft.prompt.trim() === '')
    problems.add('prompt_required', '请输入提示词');
  if (!isMinimaxH3Duration(draft.duration)) problems.add('duration_invalid', '时长必须是 4 到 15 秒的整数');
  if (!H3_RESOLUTIONS.some((known) => known === draft.resolution))
    problems.add('resolution_invalid', '分辨率仅支持 768P 或 2K');
  if (!H3_RATIOS.some((known) => known === draft.ratio)) problems.add('ratio_invalid', '画面比例不受支持');

  const materials = readMaterials(draft.materials);
  const has = (role: string) => materials.some((material) => material.role === role);
  // With no parsed capability the support flag reads as undefined, so a reference video is
  // reported as unsupported too.
  if (has('reference_video') && !parsed?.supportsVideoInput)
    problems.add('reference_video_unsupported', '服务端未开放参考视频输入');
  if (has('reference_audio') && !parsed?.supportsAudioInput)
    problems.add('reference_audio_unsupported', '服务端未开放参考音频输入');
  checkH3Materials(problems, draft.materialMode, materials, options);
  return problems.validation;
}

export type MinimaxH3Request = ReturnType<typeof buildMinimaxH3Request>;

/** The only body that is sent for MiniMax H3. Throws a code, or the draft's codes joined by commas. */
export function buildMinimaxH3Request(input: MinimaxH3RequestInput) {
  const { capability, businessMode, draft } = input;
  const isV2 = isV2Route(input);
  // Both must carry the v2 mark or neither, since the route shapes the body and the capability has
  // different rules for each.
  ensure(isV2 === isV2Route(capability), 'generation_route_mismatch');
  ensure(businessMode === 'domestic' || businessMode === 'crossBorder', 'business_mode_invalid');
  const clientRequestId = ensureRequestId(input.clientRequestId);
  // Measured after trimming: 120 characters pass, 121 do not.
  ensure(clientRequestId.length <= 120, 'client_request_id_invalid');
  // No options are passed, so a file that is still local makes the draft invalid here even if the
  // form accepted it.
  const { valid, errorCodes } = validateMinimaxH3Draft(capability, draft);
  ensure(valid, errorCodes.join(','));
  const materials = readMaterials(draft.materials);
  // The shared material check accepts an image id for images on both routes; the v2 route does
  // not, so it is refused here with the same code.
  ensure(!isV2 || !materials.some((material) => material.image_id), 'material_reference_invalid');

  // The validation has already refused a capability without a contract, so anything other than
  // `role_fields` means `image_refs`.
  const hasRoleFields = minimaxH3Capability(capability)?.materialContract === 'role_fields';
  return {
    ...(isV2 ? { model: MINIMAX_H3_MODEL_ID } : { model_id: MINIMAX_H3_MODEL_ID }),
    workspace: 'video',
    business_mode: isV2 ? wireBusinessMode(businessMode) : businessMode,
    output_count: 1,
    client_request_id: clientRequestId,
    prompt: draft.prompt.trim(),
    duration: draft.duration,
    resolution: draft.resolution,
    ratio: draft.ratio,
    ...(hasRoleFields ? roleFields(materials) : referenceLists(materials, isV2)),
  };
}

function referenceLists(materials: H3Material[], isV2: boolean): PlainRecord {
  // A request without materials has no list members at all, on either route. With a single first
  // frame, v2 still sends `video_refs` and `audio_refs` as empty lists.
  if (materials.length === 0) return {};
  const list = (...roles: string[]) =>
    materials
      .filter(({ role }) => roles.includes(role))
      .map((material) => ({ role: material.role, ...materialReference(material) }));
  // Nothing is lost on the legacy route: its media support is false, so the validation has refused
  // such materials.
  const media = isV2 ? { video_refs: list('reference_video'), audio_refs: list('reference_audio') } : {};
  return { image_refs: list(...H3_IMAGE_ROLES), ...media };
}

function roleFields(materials: H3Material[]): PlainRecord {
  // The three names depend on the order of `H3_IMAGE_ROLES`; reordering it would send images under
  // the wrong member. Taking one first and one last frame is enough, because the validation limits
  // each to one.
  const [[first] = [], [last] = [], images = []] = H3_IMAGE_ROLES.map((role) =>
    materials.filter((material) => material.role === role).map(materialReference),
  );
  return {
    ...(first ? { first_frame: first } : {}),
    ...(last ? { last_frame: last } : {}),
    ...(images.length > 0 ? { images } : {}),
  };
}
