/*
 * Defines the answer that bridge routes return, builds refusals, and writes an answer to the HTTP
 * response. Routes return values, so the response is written in one place.
 */
import type { ServerResponse } from 'node:http';
import { withBridgeLocalFields } from '../sync/syncResults';

export interface BridgeReply {
  status: number;
  body?: object;
}

export const bridgeRefusal = (status: number, detail: string, message: string): BridgeReply => ({
  status,
  body: withBridgeLocalFields({ detail, message }),
});

export function writeBridgeJson(response: ServerResponse, { status, body }: BridgeReply): void {
  // Without a body, as for a 204, both `body &&` expressions give undefined: no content headers
  // and an empty response.
  response.writeHead(
    status,
    body && { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' },
  );
  response.end(body && JSON.stringify(body));
}
