import type { Scenario } from './Scenario';

/** What gateways say with status 200: that the service fails, or that they have no route to it. */
const OWN_WORDS = {
  code: '{"code":500,"message":"系统繁忙，请稍后再试","data":null}',
  error: '{"status":"error","message":"Service Unavailable"}',
  success: '{"status":"success","message":"ok"}',
};

/**
 * The request is carried out and charged, but a gateway answers with the status `value`: 302, 307, 429 and so on; or
 * with 200 and words of its own, for `code`, `error` and `success`.
 */
export const gatewayReply: Scenario = {
  on: ['submit', 'task'],
  after(answer, { request, reply }, value) {
    const words = OWN_WORDS[value as keyof typeof OWN_WORDS];
    answer.status = words ? 200 : Number(value);
    answer.text = words ?? '{}';
    // A client that follows posts again, or lands on a page that isn't there.
    if (answer.status >= 300 && answer.status < 400)
      reply.header('location', answer.status >= 307 ? request.url : '/moved');
  },
};
