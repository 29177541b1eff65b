import type { Scenario } from './Scenario';

/** The request is carried out and charged, but a gateway answers with the status `value`: 302, 307, 429 and so on. */
export const gatewayReply: Scenario = {
  on: ['submit'],
  after(answer, { request, reply }, value) {
    answer.status = Number(value);
    answer.text = '{}';
    // A client that follows posts again, or lands on a page that isn't there.
    if (answer.status < 400) reply.header('location', answer.status >= 307 ? request.url : '/moved');
  },
};
