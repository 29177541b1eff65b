import { isRecord } from './read';

/** Names compared without their separators, in lower case: `billing_account_id` as billingaccountid. */
const leakingNames = [
  // credentials
  /^(key|token|cookies?|authorization|(access|auth|refresh|session|id)token|clientsecret)$/,
  /^(apikey|secret|credential|password)/,
  // who pays, and what it costs
  /^(actoruserid|billing|balance$)/,
  /^(charged|estimated|actual|refunded|price|cost)points$/,
  /^(estimated(model|duration)points|pointsper(second|task)|(unit)?price|cost)$/,
  // how the service gets its work done, and where the client keeps it
  /^(provider|channel|upstream|apibase$|runninghub)/,
  /^(outputdir|localpath)/,
];

const leakingTexts: [string, RegExp][] = [
  ['file address', /\bfile:\/\//i],
  ['Windows path', /(^|[\s,"'(=])[a-z]:[\\/](?!\/)/i],
  ['network path', /(^|[\s,"'(=])\\\\[\w.-]+\\/],
  ['local path', /(^|[\s,"'(=])\/(home|Users|tmp|var|private|root|mnt|media|opt)\//],
  ['data: text', /\bdata:[a-z]+\/[a-z0-9.+-]+[;,]/i],
  ['blob: text', /\bblob:(https?|null)/i],
];

/** What a request carries although it must never leave the client. */
export function findLeaks(path: string, body: Record<string, unknown>, loginOutOfPlace: boolean): string[] {
  const leaks = loginOutOfPlace ? ['login header'] : [];
  // Signing in and sub-accounts are about passwords and limits.
  if (!path.startsWith('/account/')) search(body, '', leaks);
  return leaks;
}

function search(value: unknown, place: string, leaks: string[]): void {
  if (typeof value === 'string') {
    for (const [what, pattern] of leakingTexts) if (pattern.test(value)) leaks.push(`${place}: ${what}`);
  } else if (Array.isArray(value)) {
    for (const [index, entry] of value.entries()) search(entry, `${place}[${index}]`, leaks);
  } else if (isRecord(value)) {
    for (const [name, entry] of Object.entries(value)) {
      const inner = place ? `${place}.${name}` : name;
      if (isLeakingName(name, entry)) leaks.push(inner);
      search(entry, inner, leaks);
    }
  }
}

function isLeakingName(name: string, value: unknown): boolean {
  // Pictures of an image set are named in its prompts by such tokens.
  if (name === 'token' && /^@图片[1-9]$/.test(String(value))) return false;
  const compact = name.replaceAll(/[^a-z0-9]/gi, '').toLowerCase();
  return leakingNames.some((pattern) => pattern.test(compact));
}
