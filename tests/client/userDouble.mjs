#!/usr/bin/env node
// Stands in the client's PATH for the system's programs that talk to the user: `zenity` answers dialogs as the
// test has scripted them, `xdg-open` opens nothing. Both note how they were called.
import { appendFileSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

const [, self = '', ...options] = process.argv;
const folder = dirname(self);
const program = basename(self);
appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify({ program, options })}\n`);
if (program === 'zenity') answer();

function answer() {
  const option = (/** @type {string} */ name) =>
    options.find((text) => text.startsWith(`--${name}=`))?.slice(name.length + 3);
  const chosen = nextAnswer();
  if (options.includes('--file-selection')) {
    process.stdout.write(chosen.join(option('separator') ?? '|'));
    process.exitCode = chosen.length > 0 ? 0 : 1;
    return;
  }
  const [button] = chosen;
  process.exitCode = button !== undefined && button === option('ok-label') ? 0 : 1;
  if (options.includes(`--extra-button=${button}`)) process.stdout.write(String(button));
}

/** @returns {string[]} nothing when the user cancels */
function nextAnswer() {
  const [next] = readdirSync(folder)
    .filter((name) => name.startsWith('answer-'))
    .sort();
  if (!next) return [];
  const chosen = JSON.parse(readFileSync(join(folder, next), 'utf8'));
  rmSync(join(folder, next));
  return chosen;
}
