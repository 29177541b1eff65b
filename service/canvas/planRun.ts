/*
 * Turns a node's stored settings and the nodes linked into it into a plan: the order for the task,
 * the prompt, and the facts for the result's payload. planRun gathers the inputs and the prompt,
 * then hands over to planPicture or planVideo, which check the settings against the tables of
 * modelRoutes. A setting outside those tables is refused here, before a task exists.
 */
import { canvasFor, parseSize } from '../drawing/canvasFor';
import type { SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { checkReferences } from '../state/checkReferences';
import type { ServiceState } from '../state/ServiceState';
import type { TaskOrder } from '../state/Task';
import { videoOrder } from '../video/videoOrder';
import type { Canvas, CanvasNode, Fields } from './Canvas';
import { LEGACY_RATIOS, modelRoutes, TIERS, videoModels, workflowModelSizes } from './modelRoutes';

/**
 * The common shape of generated and derived work, so startRun can treat both alike.
 */
export interface RunPlan {
  order: Pick<TaskOrder, 'modelId' | 'pictures' | 'files' | 'wallet' | 'price'>;
  prompt: string;
  /** What the result says about its file, besides the addresses. */
  media: Fields & { file_name: string; mime_type: string };
  /** The same for each further file that gets a card of its own. */
  furtherCards?: RunPlan['media'][];
}

function planPicture({ prices }: ServiceState, settings: Fields, prompt: string): RunPlan {
  const modelId = text(settings.logical_model_key);
  const ratio = text(settings.aspect_ratio);
  const tier = TIERS.find((known) => known === settings.resolution);
  const isKnown = modelRoutes().image.models.some(({ key }) => key === modelId);
  // The count has to be the number 1; the string '1' is refused.
  if (!isKnown || !tier || settings.generate_count !== 1)
    throw new Refusal('badRequest', 'model, tier or count');
  // The workflow model reads its canvas from the published table, where 3:4 at 2K is 1728x2304.
  // Legacy models compute theirs from ratio and tier, and an unlisted ratio gives false, which the
  // next check refuses.
  const size =
    modelId === 'image_gpt_2_5'
      ? parseSize(workflowModelSizes()[tier]?.[ratio] ?? '')
      : LEGACY_RATIOS.includes(ratio) && canvasFor(ratio, tier);
  if (!size) throw new Refusal('badRequest', `ratio ${ratio}`);
  return {
    prompt,
    order: {
      modelId,
      pictures: [{ ...size, format: 'png', prompt, number: 1, workflow: 'poster', grid: null }],
      price: prices.of(modelId, tier, 1),
    },
    media: { file_name: '1.png', mime_type: 'image/png', attributes: { ...size, media_type: 'image' } },
  };
}

function planVideo(state: ServiceState, settings: Fields, prompt: string): RunPlan {
  const model = videoModels.find(({ key }) => key === settings.logical_model_key);
  // A missing length becomes NaN, which is in no list of durations and so is refused.
  const seconds = Number(settings.duration_seconds);
  const ratio = text(settings.aspect_ratio);
  // The two video models keep their choices in different places: enum_options when there is one,
  // else the fixed route fields. The limits are a list of lengths and not a range, so [5, 10]
  // refuses 7.
  const durations = model?.enum_options?.duration ?? model?.limits.duration_seconds;
  const ratios = model?.enum_options?.aspect_ratio ?? model?.aspect_ratios;
  if (!model || !durations?.includes(seconds) || !ratios?.includes(ratio))
    throw new Refusal('badRequest', 'model, length or ratio');
  const attributes = { duration_seconds: seconds, media_type: 'video' };
  return {
    prompt,
    order: videoOrder(state, model.key, { prompt, ratio, seconds }),
    media: { file_name: 'video.mp4', mime_type: 'video/mp4', duration_seconds: seconds, attributes },
  };
}

/** What a node's stored settings and its inputs ask for, and what that costs. */
export function planRun(canvas: Canvas, node: CanvasNode, { state, account }: SignedInCall): RunPlan {
  const settings = node.editor_state;
  if (node.type === 'markdown' || settings.media_type === 'audio')
    throw new Refusal('badRequest', 'this kind of node cannot be run');
  // Inputs come in the order in which their edges were added. An edge whose source is gone adds
  // nothing, and derived edges are left out, so a source video does not feed the node made from
  // it.
  const inputs = [...canvas.edges.values()]
    .filter((edge) => edge.target_node_id === node.id && edge.edge_type !== 'derived')
    .flatMap((edge) => canvas.nodes.get(edge.source_node_id) ?? []);
  // Markdown inputs carry text and are not checked as references.
  for (const input of inputs)
    if (input.type !== 'markdown') checkReferences(state, account, input.current_payload);
  // The node's own message comes first, then each input's markdown on a new line: a message '杯子'
  // and a note '白底' give two lines. Blank parts drop out.
  const prompt = [text(settings.message), ...inputs.map((input) => text(input.current_payload?.markdown))]
    .filter(Boolean)
    .join('\n');
  // Text from a linked note is enough; the node's own message may be blank.
  if (!prompt) throw new Refusal('badRequest', 'no prompt');
  return (node.type === 'image' ? planPicture : planVideo)(state, settings, prompt);
}
