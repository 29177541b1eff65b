import {
  buildEcommerceSetAnalyzeBody,
  buildEcommerceSetGenerateBody,
  ecommerceSetTaskPath,
} from '../../../contracts/legacy/ecommerceSetBodies';
import { paidCalls } from '../../../contracts/values/paidCalls';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';

const PREFIX = '/client/ecommerce-set';
const KEPT = { unwrap: false };

/** Image sets. Replies keep their envelope, also when its code reports a failure. */
export const ecommerceSetCalls = (service: ServiceConnection) => ({
  getEcommerceSetCapabilities: () => service.strict.get(`${PREFIX}/capabilities`, KEPT),
  analyzeEcommerceSet: async (request: PlainRecord) =>
    service.post(`${PREFIX}/analyze`, buildEcommerceSetAnalyzeBody(request), {
      ...KEPT,
      timeoutMs: paidCalls.others.limitMs,
    }),
  getEcommerceSetAnalysisTask: (id: string) => service.get(ecommerceSetTaskPath('analysis', id), KEPT),
  /** The retired whole-set route. The designer only follows tasks that earlier versions started on it. */
  generateEcommerceSet: async (request: PlainRecord) =>
    service.post(`${PREFIX}/generate`, buildEcommerceSetGenerateBody(request), KEPT),
  getEcommerceSetTask: (id: string) => service.get(ecommerceSetTaskPath('generation', id), KEPT),
});
