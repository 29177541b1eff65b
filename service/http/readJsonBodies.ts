import type { FastifyInstance } from 'fastify';
import { Refusal } from './refusals';

/** The client names JSON as the type of every request, also of those without a body. */
export function readJsonBodies(app: FastifyInstance): void {
  app.removeContentTypeParser('application/json');
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (_request, body, done) => {
    try {
      done(null, body === '' ? undefined : JSON.parse(String(body)));
    } catch (error) {
      done(new Refusal('badJson', String(error)));
    }
  });
}
