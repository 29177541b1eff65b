import { BuyerComments } from '../../../pages/product/buyer-show/BuyerComments';
import { BuyerShowBatch } from '../../../pages/product/buyer-show/BuyerShowBatch';
import {
  buyerShowKey,
  emptyBuyerShowForm,
  prepareBuyerShow,
} from '../../../pages/product/buyer-show/BuyerShowForm';
import { planBuyerShowRows } from '../../../pages/product/buyer-show/BuyerShowRow';
import { buyerShowSliceSpec } from '../../../pages/product/buyer-show/buyerShowTask';
import { planOrder } from '../../../pages/tasks/generation-v2/planOrder';
import { pageHistory } from '../../../pages/tasks/records/generationTaskStore';
import { productSubject } from '../../../service/product/productSubject';
import { aPhoto } from '../forms/photoPages';
import { isLeftAlone, isRunning, isUnanswered } from '../items/ItemUser';
import { itemFlow, photoOfRequest } from '../items/itemFlow';
import { startRunner } from '../items/startRunner';

const results = { allTaskPreviews: true, prepareResult: buyerShowSliceSpec };

/** Sets of four photos, one press each. Every accepted request may buy one comment. */
export const buyerShow = itemFlow(
  { name: 'buyerShow', histories: 60, routes: productSubject.routes },
  ({ chance }) => ({
    items: ['cup', 'pot'].slice(0, chance.between(1, 2)),
    itemOfCard: ({ title = '' }) => title,
    itemOfRequest: (request) => photoOfRequest(request) || `the comment on ${request.usage_scene}`,
    open(signIn) {
      const { api: apiClient, session, isCurrent } = signIn;
      const comments = new BuyerComments();
      const { runner, ...page } = startRunner(
        signIn,
        { page: 'buyer_show', workspace: 'buyer_show' },
        { ...results, onEvent: (event) => comments.onEvent(apiClient, event) },
      );
      return {
        ...page,
        waitsFor: isRunning,
        async press([productName = ''], isImpatient) {
          const productFile = aPhoto(`${productName}.png`);
          const order = {
            ...emptyBuyerShowForm,
            productFile,
            productName,
            scene: '厨房',
            outputDir: '/buyer',
          };
          const build = async () => {
            const task = await prepareBuyerShow(
              { apiClient, session, businessMode: 'domestic' },
              order,
              isCurrent,
            );
            comments.want(task.id, true);
            // So that the comment's request names its set.
            return [{ ...task, details: { ...task.details, 场景: task.id } }];
          };
          const { beginQuote, pending } = runner();
          const key = buyerShowKey(order, 'domestic');
          const plan = planOrder([key], pending, pageHistory('buyer_show', 'domestic'));
          if (isLeftAlone(plan, isImpatient)) return undefined;
          return beginQuote(build, { asked: plan.asked, outputDir: '/buyer' });
        },
        unfinished: () =>
          Object.entries(comments.getState()).flatMap(([id, { status }]) =>
            status === 'submitting' ? `the comment on ${id} has no end` : [],
          ),
      };
    },
  }),
);

/** The rows decide what a press sends, so a row that is wrongly shown as waiting or failed is paid twice. */
export const buyerShowBatch = itemFlow({ name: 'buyerShowBatch', histories: 60 }, ({ chance }) => ({
  items: ['cup', 'pot', 'jar'].slice(0, chance.between(1, 3)),
  itemOfCard: ({ title = '' }) => title,
  itemOfRequest: photoOfRequest,
  open(signIn) {
    const batch = new BuyerShowBatch('domestic');
    const { onEvent, onPreview } = batch;
    const unfollow = batch.followTasks();
    const workflow = { page: 'buyer_show_batch', workspace: 'buyer_show' } as const;
    const { runner, unsent, close } = startRunner(signIn, workflow, { ...results, onEvent, onPreview });
    const context = () => ({ apiClient: signIn.api, session: signIn.session, runner: runner() });
    const rows = () => batch.getState().rows;
    batch.changeOptions({ category: '杯子', outputDir: '/buyer' });
    return {
      waitsFor: isUnanswered,
      async press(items, isImpatient) {
        const hasRow = (item: string) =>
          rows().some((row) => row.productName === item && row.step !== 'blocked');

        for (const { id, step, productName } of rows())
          if (['waiting', 'failed'].includes(step) && !items.includes(productName)) batch.removeRow(id);
        // All are chosen together again, also those that have a row.
        if (unsent().length === 0 && !items.every(hasRow))
          batch.addRows(items.map((item) => aPhoto(`${item}.png`)));
        const isStart = unsent().length > 0 || rows().some(({ step }) => step === 'waiting');
        const kind = isStart ? 'waiting' : 'failed';
        const { note } = planBuyerShowRows(
          kind,
          rows(),
          batch.getState().options,
          'domestic',
          runner().pending,
        );
        if (isLeftAlone({ isUnderWay: false, note }, isImpatient)) return;
        await batch.start(context(), kind);
      },
      unfinished() {
        const open = runner().pending.map(({ id }) => id);
        return rows()
          .filter(
            ({ step, requestId = '' }) =>
              !['waiting', 'done', 'failed'].includes(step) && !open.includes(requestId),
          )
          .map(({ productName, step }) => `the row of ${productName} stays ${step}`);
      },
      unsent,
      edit() {},
      cancel: () =>
        void (batch.getState().run === 'idle' ? batch.cancelUnsent(context()) : batch.stop(context())),
      close() {
        unfollow();
        close();
      },
    };
  },
}));
