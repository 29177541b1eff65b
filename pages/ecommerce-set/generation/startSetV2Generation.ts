import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { withoutFullStop } from '../../../contracts/errors/failureMessage';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { makeClientRequestId } from '../../base/requestIds';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { noMessage } from '../../ui/Tone';
import { endChildlessParents, showOrderedSet } from '../records/followSetRecords';
import { childrenOf, SET_NOT_STORED_MESSAGE } from '../records/setRecords';
import type { SetDesigner } from '../state/SetDesigner';
import { type SetOrderPlan, setImageKeys } from '../state/setDraft';
import { buildSetRecords } from './buildSetRecords';
import { setImageRequest } from './setImageRequest';

const PREPARING = { status: '准备生成', progress: 10 } as const;

/**
 * Hands one request per missing image to the runner, which stores, prices, sends, follows and saves them. What an
 * earlier press left unsent is continued.
 */
export async function startSetV2Generation(
  designer: SetDesigner,
  items: readonly EcommerceSetItem[],
  plan: SetOrderPlan,
): Promise<void> {
  const isCurrent = designer.beginOperation();
  const { state } = designer;
  const keys = setImageKeys(state);
  const newId = makeClientRequestId('ecommerce-set-gpt25', designer.session);
  const { parent, childOf, isNew } = buildSetRecords(designer, plan, newId, 'Vessa3.5');
  const summary = { ...parent, ...(isNew && { ...PREPARING, message: '正在校验逐张生成费用' }) };
  const build = async (missing: readonly string[]): Promise<PendingImageRequest[]> => {
    if (!upsertGenerationTask(summary)) throw new UserRefusal(SET_NOT_STORED_MESSAGE);
    showOrderedSet(designer, parent.id);
    return items.flatMap((item, place): PendingImageRequest[] => {
      const key = keys[place] ?? '';
      if (!missing.includes(key)) return [];
      const child = childOf(item, key);
      return [
        {
          ...child,
          ...PREPARING,
          selectedClientModel: 'image_gpt_2_5',
          generationRoute: 'v2',
          regenerateRequest: setImageRequest(state, item, child.id),
          message: '正在校验单张图片费用',
        },
      ];
    });
  };

  // Of a deleted set, all images can be prepared already, so that none is built.
  const isLeft = isNew && plan.isContinued && parent.id !== newId;
  if (!isNew || (isLeft && upsertGenerationTask(summary))) showOrderedSet(designer, parent.id);
  await designer.poster.beginQuote(build, { asked: plan.asked, outputDir: state.outputDir });
  if (!isCurrent()) return;
  const { message } = designer.state.poster;
  // The set on the page goes on as it is.
  if (message.reason === 'repeated') return designer.set({ quoteFailure: message });
  if (childrenOf(parent.id, designer.state.records).length === 0) {
    endChildlessParents(designer, message);
    if (message.reason === 'outdated') designer.say('', 'idle');
    else designer.say(message, 'generation_failed');
  } else sayQuoteFailure(designer);
}

function sayQuoteFailure(designer: SetDesigner): void {
  const { poster, statusLine } = designer.state;
  const { message, pending } = poster;
  // After it, the line says whether anything was charged.
  const isSaid = statusLine.startsWith(withoutFullStop(message.text));
  if (!isSaid && message.reason !== 'outdated' && (message.tone === 'error' || pending.some(isUnsent)))
    designer.set({ quoteFailure: message });
}

/** Sends what earlier presses have prepared, whatever the form says now. */
export async function continueLeft(designer: SetDesigner, { left }: SetOrderPlan): Promise<void> {
  const isCurrent = designer.beginOperation();
  const { outputDir } = designer.state;
  await designer.poster.recoverPending(
    left.map(({ id }) => id),
    { outputDir },
  );
  if (isCurrent()) sayQuoteFailure(designer);
}

/** Gives up what was never sent. Requests that were sent are followed to their end. */
export async function cancelUnsentRequests(designer: SetDesigner): Promise<void> {
  designer.set({ quoteFailure: noMessage });
  for (const runner of [designer.poster, designer.wholeSet]) {
    if (runner.getState().pending.some(isUnsent)) await runner.cancelPending();
  }
}
