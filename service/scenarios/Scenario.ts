import type { Readable } from 'node:stream';
import type { PicturePlan } from '../drawing/PicturePlan';
import type { Call } from '../http/Call';
import type { Task } from '../state/Task';

/** What a request is about, so that a scenario finds its requests without knowing their paths. */
export type RequestKind =
  | 'login'
  | 'canvasChange'
  | 'capabilities'
  | 'quote'
  | 'submit'
  | 'task'
  | 'lookup'
  | 'prepare'
  | 'storage'
  | 'result'
  | 'version';

export interface Answer {
  status: number;
  body: unknown;
  /** Sent in place of the body's JSON. */
  text: string | null;
}

/** A situation that the service brings about on command, by stepping in at one of these moments. */
export interface Scenario {
  /** The requests it is meant for; an order that names a path decides by that path instead. */
  on: RequestKind[] | { path: RegExp } | 'signedIn' | 'all';
  /** Before anything is done: may refuse, or drop the connection. */
  before?(call: Call, value: unknown): void | Promise<void>;
  /** When a submission has become a task: decides what becomes of it. */
  accepted?(task: Task, value: unknown, pictures: PicturePlan[]): void;
  /** When everything is done, before the answer leaves. */
  after?(answer: Answer, call: Call, value: unknown): void | Promise<void>;
  /** On the way of a file's bytes. */
  bytes?(file: Readable, size: number): Readable;
}

/** Thrown to end the connection without an answer. */
export const dropConnection = Symbol('drop the connection');
