import type { BridgeEvent, Channel } from './channel';
import type { bridgeEvents, channels } from './channels';

/** The values that are published in every page before its first script runs. */
export interface BridgeValues {
  platform: string;
  /** True where the system draws the window buttons; it also switches off the update check. */
  macNativeControls: boolean;
  /** True where the shell could not remove the system frame, so that the page draws no window buttons. */
  systemFrame: boolean;
  clientEditionLabel: string;
  /** Local files are found below this path too, by their encoded address, without the redirect from their own scheme. */
  filesPath: string;
  /** The one setting for the service address; empty when a packaged build has none. */
  apiBaseUrl: string;
  /** Name and password of the practice service's account, in a development start only. */
  practiceLogin: { username: string; password: string } | null;
  /** The development page to open after sign-in, or empty. Null in a packaged client, which opens none. */
  developmentPage: string | null;
}

/** Pages may pass bytes as a `Blob`; picked files are passed unchanged. */
type FromPage<Value, Bytes> = Value extends Uint8Array
  ? Bytes
  : Value extends readonly (infer Item)[]
    ? FromPage<Item, Bytes>[]
    : Value extends object
      ? { [Key in keyof Value]: FromPage<Value[Key], Bytes> }
      : Value;

type Arguments<Args extends unknown[], Bytes> = { [Index in keyof Args]: FromPage<Args[Index], Bytes> };

type Members<Table, Bytes> = {
  [Key in keyof Table]: Table[Key] extends Channel<(...args: infer Args) => infer Reply>
    ? (...args: Arguments<Args, Bytes>) => Promise<Reply>
    : Members<Table[Key], Bytes>;
};

type Subscriptions<Table> = {
  [Key in keyof Table]: Table[Key] extends BridgeEvent<infer Payload>
    ? (callback: (payload: Payload) => void) => () => void
    : never;
};

/**
 * The object `orvanta`. `Bytes` and `PickedFile` are the page's own types, which are unknown here.
 * @public
 */
export type PageBridge<Bytes, PickedFile> = BridgeValues &
  Omit<Members<typeof channels, Bytes>, 'probeVideoToolFile'> &
  Subscriptions<typeof bridgeEvents> & {
    probeVideoToolFile(file: PickedFile): ReturnType<Members<typeof channels, Bytes>['probeVideoToolFile']>;
  };
