import { execFile } from 'node:child_process';
import { createHash, X509Certificate } from 'node:crypto';
import { mkdir, mkdtemp, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

export interface Certificate {
  certificateFile: string;
  certificate: string;
  key: string;
  /** Base64 SHA-256 of the public key. */
  spkiHash: string;
}

const run = promisify(execFile);
const dayMs = 24 * 60 * 60 * 1000;

/** Reads the certificate kept in `folder`; the first start, and one after it has run out, makes it there. */
export async function readCertificate(folder: string, name: string): Promise<Certificate> {
  const home = join(folder, 'certificate');
  const kept = await read(home).catch(() => null);
  if (kept && Date.parse(kept.validTo) > Date.now() + dayMs) return kept.files;
  if (kept) await rm(home, { recursive: true, force: true });
  await make(folder, home, name);
  return (await read(home)).files;
}

async function read(home: string) {
  const certificateFile = join(home, 'certificate.pem');
  const certificate = await readFile(certificateFile, 'utf8');
  const key = await readFile(join(home, 'key.pem'), 'utf8');
  const parsed = new X509Certificate(certificate);
  const publicKey = parsed.publicKey.export({ type: 'spki', format: 'der' });
  const spkiHash = createHash('sha256').update(publicKey).digest('base64');
  return { validTo: parsed.validTo, files: { certificateFile, certificate, key, spkiHash } };
}

/** Key and certificate appear together by one rename, so that two first starts cannot mix theirs. */
async function make(folder: string, home: string, name: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  const draft = await mkdtemp(join(folder, 'certificate-'));
  // Not an authority: whoever trusts this file trusts one name and nothing signed by its key.
  const extensions = [`subjectAltName=DNS:${name}`, 'basicConstraints=critical,CA:FALSE'];
  await run('openssl', [
    'req',
    '-x509',
    '-newkey',
    'ec',
    '-pkeyopt',
    'ec_paramgen_curve:prime256v1',
    '-nodes',
    '-days',
    '820',
    '-subj',
    `/CN=${name}`,
    ...extensions.flatMap((extension) => ['-addext', extension]),
    '-keyout',
    join(draft, 'key.pem'),
    '-out',
    join(draft, 'certificate.pem'),
  ]);
  await rename(draft, home).catch(() => rm(draft, { recursive: true, force: true }));
}
