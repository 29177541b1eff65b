import { defaultContentDraft, generateContent } from '../../../pages/product/copywriting/generateContent';
import { requestCopy } from '../../../pages/product/copywriting/requestCopy';
import { productSubject } from '../../../service/product/productSubject';
import type { Flow } from '../Flow';

/**
 * Texts have no journal and no lookup, and here each press asks for another one. What holds: one press is charged at
 * most once, it always ends, and a failure is never shown as a text.
 */
export const copywriting: Flow = {
  name: 'copywriting',
  histories: 100,
  routes: productSubject.routes,
  start({ chance, service }) {
    const wanted = { main: chance.between(2, 5), other: 1 };
    const shown: string[] = [];
    let presses = 0;
    const paid = () => service.paidTasks().map(({ request }) => String(request.product_name));
    return {
      open({ account, api }) {
        let isBusy = false;
        async function press(name: string): Promise<void> {
          const kind = chance.pick(['douyin', 'xiaohongshu', 'content page'] as const);
          await (kind === 'content page'
            ? generateContent(api, { ...defaultContentDraft, productName: name })
            : requestCopy(api, kind, { product_name: name }));
          shown.push(name);
          wanted[account] -= 1;
        }
        return {
          act() {
            if (isBusy || wanted[account] <= 0) return;
            isBusy = true;
            void press(`press ${++presses}`)
              .catch(() => {})
              .finally(() => {
                isBusy = false;
              });
          },
          unfinished: () => [
            ...(isBusy || wanted[account] > 0 ? [`${account} still waits for a text`] : []),
            ...shown
              .filter((name) => !paid().includes(name))
              .map((name) => `${name} failed and was shown as a text`),
          ],
          close() {},
        };
      },
      charged: paid,
      due: () => [],
    };
  },
};
