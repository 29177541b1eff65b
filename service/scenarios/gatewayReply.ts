import type { Scenario } from './Scenario';

/**
 * The request is carried out and charged, but a gateway answers with the status `value`: 302, 307, 429 and so on. With
 * 200 the reply words a failure of the gateway's own.
 */
export const gatewayReply: Scenario = {
  on: ['submit', 'task'],
  after(answer, { request, reply }, value) {
    answer.status = Number(value);
    answer.text = answer.status === 200 ? '{"status":"error","message":"Service Unavailable"}' : '{}';
    // A client that follows posts again, or lands on a page that isn't there.
    if (answer.status >= 300 && answer.status < 400)
      reply.header('location', answer.status >= 307 ? request.url : '/moved');
  },
};
