/*
 * Exposes the hot-product library over HTTP, with one library per account inside each service
 * state. The route helper finds the caller's library before it runs a handler, so handlers deal
 * only with filters, paging and replies. Listing and bulk deletion read the same query filter.
 */
import type { Route, SignedInCall } from '../http/Call';
import { whole } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Subject } from '../Subject';
import { subjectState } from '../state/subjectState';
import { HotProducts } from './HotProducts';
import { type HotProductFilter, readFilter } from './readFilter';
import { seedHotProducts } from './seedHotProducts';

const librariesOf = subjectState(() => new Map<number, HotProducts>());

function libraryOf({ state, account }: SignedInCall): HotProducts {
  let library = librariesOf(state).get(account.id);
  // The library is created on an account's first call and stored before seeding, so the seeds are
  // added once and not on later calls.
  if (!library) {
    library = new HotProducts(state.clock);
    librariesOf(state).set(account.id, library);
    if (account.username === 'main') seedHotProducts(library, state, account);
  }
  return library;
}

const route = (
  method: Route['method'],
  path: string,
  handle: (library: HotProducts, call: SignedInCall) => unknown,
): Route => ({
  method,
  path: `/client/hot-products${path}`,
  form: 'bare',
  handle: (call: SignedInCall) => handle(libraryOf(call), call),
});

/** From the address itself, since `category` may be repeated. */
const filterOf = ({ request, state }: SignedInCall) =>
  readFilter(new URL(request.url, 'http://service').searchParams, state.clock.now());

function paged(key: string, records: unknown[], { query }: SignedInCall) {
  const limit = whole(query.limit, 50, 1, 200);
  const page = whole(query.page, 1, 1, Infinity);
  // With a limit of 50, page 2 is records 50 to 99. The total counts the records before the cut,
  // and a page past the end is empty.
  return { [key]: records.slice((page - 1) * limit, page * limit), total: records.length };
}

/**
 * For deletions that name one batch or product, where no match is an error. The bulk deletion
 * calls remove directly and may answer with zeros.
 */
function removeExisting(library: HotProducts, filter: HotProductFilter) {
  const reply = library.remove(filter);
  if (reply.deleted_products === 0) throw new Refusal('hotProductMissing');
  return reply;
}

export const hotCollectorSubject: Subject = {
  routes: [
    route('POST', '/batches', (library, { body }) => library.accept(body)),
    route('GET', '/batches', (library, call) => paged('batches', library.listBatches(filterOf(call)), call)),
    route('GET', '', (library, call) => paged('products', library.listProducts(filterOf(call)), call)),
    route('DELETE', '/batches/:id', (library, { params }) =>
      removeExisting(library, {
        // A batch can be named by the service's id or by the client's own.
        batch: ({ id, client_batch_id }) => params.id === id || params.id === client_batch_id,
      }),
    ),
    route('DELETE', '/:id', (library, { params }) =>
      removeExisting(library, { product: ({ id }) => id === params.id }),
    ),
    route('DELETE', '', (library, call) => library.remove(filterOf(call))),
  ],
};
