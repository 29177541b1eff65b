/*
 * Simulates two ways of ordering buyer-show pictures: single sets, whose requests may each bring a
 * comment, and a batch form with a row per product. Both sit on `itemFlow` and `startRunner`, and
 * both put their keys to `planOrder` with the pending orders and the page's history, ending the
 * press with the plan's note when it is to be left alone. The single flow then starts a quote on
 * the runner itself, while the batch flow keeps its form in a session variable and hands a filled
 * order to `startPress`.
 */
import { rememberPress } from '../../../pages/forms/batch/lastPress';
import { buyerComments } from '../../../pages/product/buyer-show/BuyerComments';
import {
  buyerShowKey,
  emptyBuyerShowForm,
  prepareBuyerShow,
} from '../../../pages/product/buyer-show/BuyerShowForm';
import {
  type BuyerShowBatchForm,
  firstBatchOptions,
  isStepEditable,
  type RowOrder,
  type RowState,
  readBuyerShowRows,
  withOrder,
} from '../../../pages/product/buyer-show/BuyerShowRow';
import {
  type BuyerShowBatchSettings,
  buyerShowBatchSettings,
  orderedSets,
  rowsForPhotos,
} from '../../../pages/product/buyer-show/buyerShowBatchSettings';
import { buyerShowRowRoutes } from '../../../pages/product/buyer-show/buyerShowRowRoutes';
import { buyerShowSliceSpec } from '../../../pages/product/buyer-show/buyerShowTask';
import { planOrder } from '../../../pages/tasks/generation-v2/planOrder';
import { pageHistory } from '../../../pages/tasks/records/generationTaskStore';
import { productSubject } from '../../../service/product/productSubject';
import { aPhoto } from '../forms/photoPages';
import { isLeftAlone, isRunning, isUnanswered } from '../items/ItemUser';
import { itemFlow, photoOfRequest } from '../items/itemFlow';
import { startPress } from '../items/startPress';
import { startRunner } from '../items/startRunner';

const results = { allTaskPreviews: true, prepareResult: buyerShowSliceSpec };

/** Sets of four photos, one press each. Every accepted request may buy one comment. */
export const buyerShow = itemFlow(
  { name: 'buyerShow', histories: 60, routes: productSubject.routes },
  ({ chance }) => ({
    items: ['cup', 'pot'].slice(0, chance.between(1, 2)),
    itemOfCard: ({ title = '' }) => title,
    // A request without a photo name is taken for a comment and named by its `usage_scene`, so
    // that it is counted apart from the pictures of its set.
    itemOfRequest: (request) => photoOfRequest(request) || `the comment on ${request.usage_scene}`,
    open(signIn) {
      const { api: apiClient, session, isCurrent } = signIn;
      const comments = buyerComments();
      const { runner, ...page } = startRunner(
        signIn,
        { page: 'buyer_show', workspace: 'buyer_show' },
        { ...results, onEvent: (event) => comments.onEvent(apiClient, event) },
      );
      return {
        ...page,
        waitsFor: isRunning,
        // Only the first item is used, since a press here orders a single set.
        async press([productName = ''], isImpatient) {
          const productFile = aPhoto(`${productName}.png`);
          const order = {
            ...emptyBuyerShowForm,
            productFile,
            productName,
            scene: '厨房',
            outputDir: '/buyer',
          };
          // The task is prepared inside this function, so a press that is left alone below
          // prepares nothing and wants no comment.
          const build = async () => {
            const task = await prepareBuyerShow(
              { apiClient, session, businessMode: 'domestic' },
              order,
              isCurrent,
            );
            // The comment is registered before the task is handed back, so the store already knows
            // the id when the runner's events for it arrive.
            comments.want(task.id, true);
            // So that the comment's request names its set.
            return [{ ...task, details: { ...task.details, 场景: task.id } }];
          };
          // Read at each press, because the pending orders change between presses and an old list
          // would give a wrong plan.
          const { beginQuote, pending } = runner();
          const key = buyerShowKey(order, 'domestic');
          const plan = planOrder([key], pending, pageHistory('buyer_show', 'domestic'));
          if (isLeftAlone(plan, isImpatient)) return plan.note;
          return beginQuote(build, { asked: plan.asked, outputDir: '/buyer' });
        },
        // A set is not finished while its comment is still `submitting`, even if its pictures are
        // done.
        unfinished: () =>
          Object.entries(comments.getState()).flatMap(([id, { status }]) =>
            status === 'submitting' ? `the comment on ${id} has no end` : [],
          ),
      };
    },
  }),
);

const emptyForm: BuyerShowBatchForm = {
  businessMode: 'domestic',
  options: { ...firstBatchOptions, category: '杯子', outputDir: '/buyer' },
  rows: [],
};

const photoOf = (item: string) => aPhoto(`${item}.png`);

/** A row that is wrongly shown as waiting or failed would be paid twice. */
export const buyerShowBatch = itemFlow({ name: 'buyerShowBatch', histories: 60 }, ({ chance }) => ({
  items: ['cup', 'pot', 'jar'].slice(0, chance.between(1, 3)),
  itemOfCard: ({ title = '' }) => title,
  itemOfRequest: photoOfRequest,
  open(signIn) {
    const workflow = { page: 'buyer_show_batch', workspace: 'buyer_show' } as const;
    const runner = startRunner(signIn, workflow, results);
    const page = startPress(signIn, workflow.page, runner);
    // Each opened session starts with no rows. What an earlier session ordered can be recognised
    // only through the pending orders and the page's history, which `planOf` consults.
    let form = emptyForm;
    const read = () => readBuyerShowRows(form, runner.runner().pending);
    return {
      ...page,
      waitsFor: isUnanswered,
      press(items, isImpatient) {
        // Rows whose step can't be edited stay in the form even when nobody asks for them in this
        // press. The others stay only if their product is wanted.
        const isWanted = ({ row, step }: RowState) =>
          items.includes(row.productName) || !isStepEditable(step);
        const rows = read()
          .states.filter(isWanted)
          .map(({ row }) => row);
        form = { ...form, rows };
        // All are chosen together again, also those that have a row.
        if (!items.every((item) => rows.some(({ productName }) => productName === item)))
          form = { ...form, rows: [...rows, ...rowsForPhotos(form, items.map(photoOf))] };
        const planOf = ({ keys, unit }: RowOrder) =>
          planOrder(keys, runner.runner().pending, pageHistory(workflow.page, 'domestic'), false, unit);
        // Read again here, since `form` has just received new rows and the states read above don't
        // include them.
        const { start, retry } = read();
        // A retry is taken only when it has keys and the plan for `start` asks for nothing. With
        // one key left to start and two to retry, the start goes first.
        const order = retry.keys.length > 0 && planOf(start).asked.length === 0 ? retry : start;
        const plan = planOf(order);
        if (isLeftAlone(plan, isImpatient)) return Promise.resolve(plan.note);
        // This has to come before `filled` and the routes are built, because `shownKeys`, the
        // remembered settings and the routes all read `form`. A press that is left alone returns
        // earlier and records no order in it.
        form = withOrder(form, order.sources);
        const filled = {
          ...order,
          isV2: true,
          outputDir: '',
          // The settings are read from `form` when this is called, not when the order is filled.
          // `setsOf` applies earlier settings to the current photos, so both presses are compared
          // over the same pictures.
          remember() {
            const settings = buyerShowBatchSettings(form);
            const photos = settings.rows.map(({ photo }) => photo);
            const setsOf = (earlier: BuyerShowBatchSettings) => orderedSets(photos, earlier);
            return rememberPress([workflow.page, 'domestic'], settings, setsOf);
          },
          shownKeys: form.rows.flatMap(({ orderKey }) => orderKey ?? []),
        };
        const { api, session, isCurrent } = signIn;
        return page.press(filled, buyerShowRowRoutes(api, session, form, isCurrent), isImpatient);
      },
    };
  },
}));
