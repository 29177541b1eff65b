/*
 * Gives replies to browser pages their CORS headers from one `onRequest` hook and answers
 * preflight requests on the spot.
 */
import type { FastifyInstance } from 'fastify';

const allowedHeaders = [
  'authorization',
  'content-type',
  'accept',
  'range',
  'x-pose-mannequin-contract',
  'x-pose-durable-admission',
  'x-orvx-image-admission',
].join(', ');

/** Pages upload, and repeat some calls, from the browser itself: every reply names the asking page's origin. */
export function allowPages(app: FastifyInstance): void {
  app.addHook('onRequest', async (request, reply) => {
    const { origin } = request.headers;
    if (origin) {
      // The header names one origin, not `*`, so `vary` has to tell caches to keep replies to
      // different origins apart.
      reply.header('access-control-allow-origin', origin);
      reply.header('vary', 'Origin');
      reply.header('access-control-expose-headers', 'accept-ranges, content-length, content-range');
    }
    if (request.method !== 'OPTIONS') return;
    reply.header('access-control-allow-methods', 'GET, HEAD, POST, PUT, PATCH, DELETE');
    reply.header('access-control-allow-headers', allowedHeaders);
    reply.header('access-control-max-age', '600');
    // Replying in the hook ends the request, so an OPTIONS request reaches no route handler.
    await reply.code(200).send({ success: true });
  });
}
