import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { vessa35QuoteRequest } from '../../../contracts/legacy/imageRequests';
import { makeClientRequestId } from '../../base/requestIds';
import { pendingTasksForDraft } from '../../tasks/generation-v2/generationDraftKey';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { noMessage } from '../../ui/Tone';
import { endChildlessParents, showSet } from '../records/followSetRecords';
import { childrenOf, SET_NOT_STORED_MESSAGE } from '../records/setRecords';
import type { SetDesigner } from '../state/SetDesigner';
import { setDraftKey, setImageKey, v2ImageRefs } from '../state/setDraft';
import { buildSetRecords } from './buildSetRecords';

const PREPARING = { status: '准备生成', progress: 10 } as const;

function buildV2Set(designer: SetDesigner, items: readonly EcommerceSetItem[], draftKey: string) {
  const batchId = makeClientRequestId('ecommerce-set-gpt25', designer.session);
  const { parent, childOf } = buildSetRecords(designer, batchId, 'Vessa3.5');
  const children = items.map((item): PendingImageRequest => {
    const child = childOf(item);
    const payload = vessa35QuoteRequest({
      businessMode: designer.businessMode,
      sizeTier: designer.state.resolution,
      aspectRatio: item.ratio,
      outputCount: 1,
      userRequirements: item.prompt,
      urls: [],
      imageRefs: v2ImageRefs(designer.state, item),
      clientRequestId: child.id,
    });
    return {
      ...child,
      ...PREPARING,
      selectedClientModel: 'image_gpt_2_5',
      generationRoute: 'v2',
      regenerateRequest: { submitMethod: 'generation-v2', payload: { ...payload } },
      details: {
        ...child.details,
        generationDraftKey: draftKey,
        pictureKey: setImageKey(designer.state, item),
      },
      message: '正在校验单张图片费用',
    };
  });
  return { parent: { ...parent, ...PREPARING, message: '正在校验逐张生成费用' }, children };
}

/**
 * Hands one request per image to the runner, which stores, prices, sends, follows and saves them. When this form has
 * left unsent requests behind, the runner continues with those instead.
 */
export async function startSetV2Generation(
  designer: SetDesigner,
  items: readonly EcommerceSetItem[],
): Promise<void> {
  const isCurrent = designer.beginOperation();
  const draftKey = setDraftKey(designer.state);
  const unsent = () => pendingTasksForDraft(designer.state.poster.pending, draftKey).filter(isUnsent);
  const { parent, children } = buildV2Set(designer, items, draftKey);
  const setId = unsent()[0]?.generationBatchId ?? parent.id;
  if (setId !== parent.id) showSet(designer, setId);

  await designer.poster.beginQuote(
    async () => {
      if (!upsertGenerationTask(parent)) throw new UserRefusal(SET_NOT_STORED_MESSAGE);
      showSet(designer, parent.id);
      return children;
    },
    { draftKey },
  );
  if (!isCurrent()) return;
  const { message } = designer.state.poster;
  if (unsent().length > 0) designer.set({ quoteFailure: message });
  else if (childrenOf(setId, designer.state.records).length === 0) {
    endChildlessParents(designer, message);
    designer.say(message, 'generation_failed');
  }
}

/** Gives up what was never sent. Requests that were sent are followed to their end. */
export async function cancelUnsentRequests(designer: SetDesigner): Promise<void> {
  designer.set({ quoteFailure: noMessage });
  for (const runner of [designer.poster, designer.wholeSet]) {
    if (runner.getState().pending.some(isUnsent)) await runner.cancelPending();
  }
}
