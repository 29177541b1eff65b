import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isOrdinaryImageModel } from '../../../contracts/values/imageModels';
import { type PlainRecord, recordsIn } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import { groupPosesBySignature } from '../detection/groupPosesBySignature';
import type { PoseSignature } from '../detection/poseSignature';
import { allocateOutfitPairs, assertAllocatable } from './allocateOutfitPairs';
import { buildOutfitTaskDraft, type OutfitReference } from './buildOutfitTaskDraft';

export interface AgentOutfitContext {
  runId: string;
  session: AccountSession | null;
  outputDir: string;
  signal: AbortSignal;
  /** Throws when the login has changed. */
  check(): void;
  read(source: { url: string; name: string; kind: 'image' }): Promise<File>;
  detect(file: File, signal: AbortSignal): Promise<PoseSignature | null>;
  random?: () => number;
}

function readArguments(args: PlainRecord) {
  const {
    garment_ids: garmentIds,
    model_ids: modelIds,
    quantities,
    sources,
    model,
    ratio,
    requirements,
  } = args;
  const resolution = String(args.resolution);
  const isFilled = (list: unknown): list is unknown[] => Array.isArray(list) && list.length > 0;
  const hasMaterials =
    isFilled(garmentIds) && isFilled(modelIds) && isFilled(quantities) && Array.isArray(sources);
  const hasSettings = isOrdinaryImageModel(model) && /^[124]K$/.test(resolution) && typeof ratio === 'string';
  if (!hasMaterials || !hasSettings || quantities.length !== garmentIds.length) {
    throw new UserRefusal('换装素材、数量或模型参数不完整');
  }
  const settings = {
    model,
    resolution,
    ratio,
    requirements: typeof requirements === 'string' ? requirements : '',
  };
  return { garmentIds, modelIds, quantities, sources: recordsIn(sources), settings };
}

function resolveSource(id: unknown, sources: readonly PlainRecord[]): OutfitReference {
  const { kind, name, url } = sources.find((source) => source.asset_id === id) ?? {};
  if (typeof id !== 'string' || kind !== 'image' || typeof url !== 'string' || !/^https:\/\//i.test(url)) {
    throw new UserRefusal('换装素材不在本次领取的列表中');
  }
  return { id, name: String(name ?? ''), url };
}

/** The agent's local step `outfit_prepare`: allocates like the outfit page and returns the requests, unsent. */
export async function prepareAgentOutfit(args: PlainRecord, context: AgentOutfitContext) {
  const { runId, session, outputDir, signal, random } = context;
  const check = () => {
    signal.throwIfAborted();
    context.check();
  };
  const { garmentIds, modelIds, quantities: counts, sources, settings } = readArguments(args);
  check();
  const garments = garmentIds.map((id) => resolveSource(id, sources));
  const models = modelIds.map((id) => resolveSource(id, sources));
  const quantities = Object.fromEntries(garments.map(({ id }, index) => [id, counts[index] as number]));
  assertAllocatable({ garments, models, quantities });

  const avoidDuplicatePoses = args.avoid_duplicate_poses === true;
  const signatures = new Map<string, PoseSignature | null>();
  for (const { id, name, url } of avoidDuplicatePoses ? models : []) {
    try {
      check();
      const file = await context.read({ url, name, kind: 'image' });
      check();
      signatures.set(id, await context.detect(file, signal));
    } catch {
      // A photo without a signature still takes part; only a cancellation or another login ends the step.
      check();
    }
  }
  check();
  const poseGroups = groupPosesBySignature(models, signatures, {});
  const { pairs, warnings } = allocateOutfitPairs({
    garments,
    models,
    quantities,
    avoidDuplicatePoses,
    poseGroups,
    random,
  });

  const items = pairs.map((pair, index) => {
    const { title, regenerateRequest: request } = buildOutfitTaskDraft({
      id: `agent-prepare-${runId}-${index + 1}`,
      batchId: runId,
      pair,
      garment: resolveSource(pair.garmentId, sources),
      model: resolveSource(pair.modelId, sources),
      businessMode: 'domestic',
      session,
      settings,
      motionIndex: index,
      outputDir,
    });
    return {
      item_id: String(index + 1),
      title,
      model: settings.model,
      resolution: args.resolution,
      ratio: settings.ratio,
      prompt: String(request.payload.prompt ?? ''),
      reference_ids: [pair.modelId, pair.garmentId],
      submit_method: request.submitMethod,
      payload: request.payload,
    };
  });
  check();
  return { items, warnings };
}
