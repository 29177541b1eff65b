/*
 * Edits a copy of the finished capability reply, in those models whose id starts with image_, and
 * puts it in the answer's place.
 */
import type { Capabilities } from '../capabilities/readCapabilities';
import type { Scenario } from './Scenario';

/** The image model of the capability document changes: `value` is off, tierOff (no 4K), oldRevision or extraKey. */
export const capabilities: Scenario = {
  on: ['capabilities'],
  after(answer, _call, value) {
    // Without the copy, a change could stay in the object that later replies are built from.
    const document = structuredClone(answer.body) as Capabilities;
    answer.body = document;
    for (const model of document.models.filter((entry) => entry.model.startsWith('image_'))) {
      if (value === 'off') Object.assign(model, off);
      if (value === 'oldRevision') model.model_revision = 1;
      for (const workflow of model.workflows) {
        if (value === 'off') Object.assign(workflow, off);
        if (value === 'extraKey') Object.assign(workflow.input_schema, { title: 'extra' });
        for (const tier of workflow.resolution_options) {
          // Only the 4K tiers go off; their workflow and model stay available.
          if (value === 'tierOff' && tier.resolution === '4K') Object.assign(tier, off);
        }
      }
    }
  },
};

const off = { available: false, disabled_reason: '维护中，稍后开放' };
