import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** The price goes up between quote and submission; the next quote gives the new one. */
export const priceChanged: Scenario = {
  on: ['submit'],
  before({ state, body }) {
    state.prices.raise(text(body.model, body.model_id, body.modelId));
    throw new Refusal('quoteChanged', 'scenario');
  },
};
