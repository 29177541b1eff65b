import { readFileSync } from 'node:fs';

/**
 * The practice service of a development start: one host name, mapped to a local port and trusted by its certificate.
 * Packaged builds ignore the setting.
 */
export interface DevelopmentService {
  /** Host name, for example service.orvanta.test; always https on the default port. */
  name: string;
  port: number;
  /** The certificate's text (PEM). */
  certificate: string;
  /** Base64 SHA-256 of the certificate's public key, which is how the browser names a certificate. */
  spkiHash: string;
  /** The account that the sign-in screen prefills. */
  login: { username: string; password: string } | null;
}

/** Reads `ORVX_DEV_SERVICE`: JSON with `name`, `port`, `certificateFile`, `spkiHash` and maybe `login`. */
export function readDevelopmentService(
  environment: Record<string, string | undefined>,
  packaged: boolean,
): DevelopmentService | null {
  const setting = environment.ORVX_DEV_SERVICE;
  if (packaged || !setting) return null;
  const { name, port, certificateFile, spkiHash, login } = JSON.parse(setting);
  return { name, port, certificate: readFileSync(certificateFile, 'utf8'), spkiHash, login: login ?? null };
}
