/*
 * Pairs an input rule with an action, and holds the field rules that several operations share. A
 * refused input throws before the action starts, so an action can rely on the type of its input.
 */
import { ExternalInputError } from '../ExternalLocalRun';
import { isPlainRelativePath } from '../grantedPath';
import { isSafeId } from '../safeId';
import { integer, type Rule, text } from './inputRules';
import type { RunScope } from './RunScope';

export type LocalOperation = (input: unknown, run: RunScope) => Promise<object>;

/** An operation sees its input only after the rule has accepted it. */
export const operation =
  <Input>(accepts: Rule<Input>, perform: (input: Input, run: RunScope) => Promise<object>): LocalOperation =>
  async (input, run) => {
    if (!accepts(input)) throw new ExternalInputError();
    return perform(input, run);
  };

export const nameText = text(80);
export const publicUrl = text(4096, (url) => /^https?:\/\//.test(url));
/**
 * The empty path is refused apart, because isPlainRelativePath accepts it and grantedPath would
 * resolve it to the root itself.
 */
export const relativePath = text(1024, (path) => path !== '' && isPlainRelativePath(path));
export const outputGrant = { directory_id: isSafeId };
export const grantedFile = { directory_id: isSafeId, relative_path: relativePath };
export const search = { query: text(200), offset: integer(0, 100_000), limit: integer(1, 100) };
