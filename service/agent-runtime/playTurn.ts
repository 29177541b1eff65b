/*
 * Chooses a script for a message and plays it as the answer. `playTurn` waits for the earlier
 * turns of the conversation, puts `message.started` before the script and `done` after it, and
 * turns a thrown error into a failed turn. Scripts are sequences of `TurnPlayer` steps that share
 * the turn's request and the conversation's references. The boolean they resolve to decides
 * between `completed` and `failed`.
 */
import { planLegacy } from '../drawing/planLegacy';
import { text } from '../http/read';
import { videoOrder } from '../video/videoOrder';
import type { Conversation } from './Conversation';
import type { Turn } from './Turn';
import { type ToolOrder, TurnPlayer } from './TurnPlayer';

/** Resolves to false when a step failed. */
type Script = (player: TurnPlayer) => Promise<boolean>;

/** "3 张" in a message asks for three pictures. */
export const askedCount = (message: string): number =>
  Math.min(10, Number(/(\d+)\s*张/.exec(message)?.[1]) || 1);

/**
 * The price is based on the number of pictures that `planLegacy` returns, not on `count`, so the
 * charge matches what is ordered.
 */
function pictureOrder({ turn, conversation }: TurnPlayer, count: number): ToolOrder {
  const { text: prompt, settings } = turn.request;
  const modelId = text(settings.model, 'image_nanoBanana2');
  const { resolution, ratio } = settings;
  const { pictures, tier } = planLegacy({ prompt, resolution, aspect_ratio: ratio, output_count: count });
  return { modelId, pictures, price: conversation.state.prices.of(modelId, tier, pictures.length) };
}

/**
 * Takes the bare result of a step: null from `runLocally` and false from `generate` are failures,
 * while an empty result object still counts as success.
 */
async function finish(player: TurnPlayer, succeeded: unknown, sentence: string): Promise<boolean> {
  await player.say(succeeded ? sentence : '这一步没有完成。');
  return Boolean(succeeded);
}

const scripts = {
  async plan(player) {
    await player.say(
      '建议分三步：\n1. 先定一张主图，突出商品本身。\n2. 再做两张场景图。\n3. 最后补一张细节图。',
    );
    return true;
  },
  async image_generate(player) {
    await player.say('好的，我按你的要求来生成图片。');
    // "3 张" gives 3 and "20 张" is capped at 10. No number, or "0 张", gives 1.
    const order = pictureOrder(player, askedCount(player.turn.request.text));
    return finish(
      player,
      await player.generate('image_generate', order),
      '图片已经生成，选一张可以继续修改。',
    );
  },
  async video_generate(player) {
    await player.say('好的，我来做一段 5 秒的短视频。');
    const { text: prompt, settings } = player.turn.request;
    const plan = { prompt, ratio: text(settings.ratio), seconds: 5 };
    const order = videoOrder(player.conversation.state, 'video_agent', plan);
    return finish(player, await player.generate('video_generate', order), '视频已经生成。');
  },
  async asset_search(player) {
    await player.say('我先在你的资产库里找一找。');
    const { text: message } = player.turn.request;
    // The first quoted phrase becomes the query: 查找「红裙」 searches for 红裙. Without quotes the query
    // is empty and the kind alone narrows the search.
    const args = {
      kind: message.includes('视频') ? 'video' : 'image',
      query: /[「“"](.+?)[」”"]/.exec(message)?.[1] ?? '',
      limit: 4,
    };
    return finish(player, await player.runLocally('asset_search', args), '查找结束。');
  },
  async video_trim(player) {
    const { references, text: message } = player.turn.request;
    // The message's own references go last so that a video attached now wins over older ones. They
    // are in the conversation's map too, but an asset added again keeps its old place there.
    const candidates = [...player.conversation.references.values(), ...references];
    const source = candidates.findLast(({ kind }) => kind === 'video');
    await player.say(source ? '我在你的电脑上裁剪这段视频。' : '请先添加一段视频。');
    // Asking for the missing video is a full answer, so the turn ends as completed.
    if (!source) return true;
    // "3 到 8 秒" gives 3 and 8. With fewer than two numbers before 秒 there is no match, and the
    // range is 0 to 2.
    const [start = 0, end = 2] = /(\d+)\D+(\d+)\s*秒/.exec(message)?.slice(1).map(Number) ?? [];
    const args = { asset_id: source.asset_id, source, start_seconds: start, end_seconds: end };
    return finish(player, await player.runLocally('video_trim', args), '裁剪完成。');
  },
  async outfit_prepare(player) {
    const { references, settings, text: message } = player.turn.request;
    const sources = references.filter(({ kind }) => kind === 'image');
    // Order gives the roles: of the images a, b and c, a is the model and b and c are the
    // garments. A single image leaves no garments, and the script asks for more.
    const [model, ...garments] = sources.map(({ asset_id }) => asset_id);
    await player.say(garments.length > 0 ? '我先把模特和服装配好对。' : '请先选一张模特图，再选服装图。');
    if (garments.length === 0) return true;
    const plan = await player.runLocally('outfit_prepare', {
      ...settings,
      garment_ids: garments,
      model_ids: [model],
      quantities: garments.map(() => askedCount(message)),
      sources,
      requirements: message,
      avoid_duplicate_poses: false,
    });
    // A failed run gives null and so a count of 0, which skips the paid step. Otherwise one
    // picture is ordered for each planned item.
    const count = Array.isArray(plan?.items) ? plan.items.length : 0;
    const isMade = count > 0 && (await player.generate('outfit_generate', pictureOrder(player, count)));
    return finish(player, isMade, '上身图已经生成。');
  },
} satisfies Record<string, Script>;

/** The first match chooses the script; any other message gets pictures. */
const KEYWORDS: [RegExp, Script][] = [
  [/查找|找一找|资产库/, scripts.asset_search],
  [/裁剪/, scripts.video_trim],
  [/换上|换装|上身图/, scripts.outfit_prepare],
  [/视频/, scripts.video_generate],
  [/规划|建议/, scripts.plan],
];

/**
 * With no ordered skill, the order of the keywords matters: a message with both 裁剪 and 视频 is a
 * trim, because that entry comes before the general one for videos.
 */
function chooseScript({ request }: Turn): Script {
  if (request.localSkill === null) {
    return KEYWORDS.find(([words]) => words.test(request.text))?.[1] ?? scripts.image_generate;
  }
  const skill = request.localSkill;
  const known: Record<string, Script> = scripts;
  // A skill without a script goes straight to the client's computer with no arguments, and a null
  // result fails the turn.
  return known[skill] ?? (async (player) => (await player.runLocally(skill, {})) !== null);
}

/** Plays a turn once the earlier turns of its conversation have ended. */
export async function playTurn(conversation: Conversation, turn: Turn): Promise<void> {
  const { turns } = conversation;
  // `until` without a condition resolves when that turn has ended, so the third turn waits for the
  // first and the second. This keeps the answers in order and lets a turn use the results of those
  // before it.
  for (const earlier of turns.slice(0, turns.indexOf(turn))) await earlier.until();
  turn.emit('message.started', { message_id: turn.messageId });
  // The scripts are async, so an error thrown in a step, such as a refused reference, arrives here
  // as a rejection. Without the catch the turn would never end, and later turns would wait for it
  // forever.
  const succeeded = await chooseScript(turn)(new TurnPlayer(conversation, turn)).catch((error) => {
    console.error(error);
    return false;
  });
  // Does nothing after a stop, because `done` was already emitted then and the status stays
  // `stopped`.
  turn.emit('done', { reason: succeeded ? 'completed' : 'failed' });
}
