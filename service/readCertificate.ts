import { createHash, X509Certificate } from 'node:crypto';
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export interface Certificate {
  certificateFile: string;
  certificate: string;
  key: string;
  /** Base64 SHA-256 of the public key. */
  spkiHash: string;
}

const dnsName = 2;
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
  // Loaded here, since most starts find their certificate.
  const { generate } = await import('selfsigned');
  const made = await generate([{ name: 'commonName', value: name }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notAfterDate: new Date(Date.now() + 820 * dayMs),
    extensions: [
      { name: 'subjectAltName', altNames: [{ type: dnsName, value: name }] },
      // Not an authority: whoever trusts this file trusts one name and nothing signed by its key.
      { name: 'basicConstraints', cA: false, critical: true },
    ],
  });
  await writeFile(join(draft, 'key.pem'), made.private, { mode: 0o600 });
  await writeFile(join(draft, 'certificate.pem'), made.cert);
  await rename(draft, home).catch(() => rm(draft, { recursive: true, force: true }));
}
