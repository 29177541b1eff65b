/**
 * A named call from a page to the host. `types` is never set: it only carries the signature, so that both
 * sides take it from the one declaration.
 */
export interface Channel<Call extends (...args: never[]) => unknown> {
  readonly name: string;
  readonly types?: Call;
}

/** A named event from the host to a page. */
export interface BridgeEvent<Payload> {
  readonly name: string;
  readonly payload?: Payload;
}

export function channel<Call extends (...args: never[]) => unknown>(name: string): Channel<Call> {
  return { name };
}

export function bridgeEvent<Payload>(name: string): BridgeEvent<Payload> {
  return { name };
}

/** The wire names in a table of channels, including its nested tables. */
export function channelNames(table: object): string[] {
  return Object.values(table).flatMap((entry) =>
    typeof entry.name === 'string' ? [entry.name] : channelNames(entry),
  );
}
