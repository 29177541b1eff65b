import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SecretStorage } from '../Desktop';

const nonceLength = 12;
const tagLength = 16;

/**
 * Encrypts texts with a random key held in the user's system keyring. Without a working keyring it is unavailable;
 * there is no plaintext fallback.
 */
export class KeyringSecrets implements SecretStorage {
  private readonly service: string;
  private key: Promise<Buffer | null> | null = null;

  constructor(service: string) {
    this.service = service;
  }

  async available(): Promise<boolean> {
    return (await this.keyring()) !== null;
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const nonce = randomBytes(nonceLength);
    const cipher = createCipheriv('aes-256-gcm', await this.usableKey(), nonce);
    const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), content]);
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    const whole = Buffer.from(bytes);
    const decipher = createDecipheriv('aes-256-gcm', await this.usableKey(), whole.subarray(0, nonceLength), {
      authTagLength: tagLength,
    });
    decipher.setAuthTag(whole.subarray(nonceLength, nonceLength + tagLength));
    const content = whole.subarray(nonceLength + tagLength);
    return Buffer.concat([decipher.update(content), decipher.final()]).toString('utf8');
  }

  private async usableKey(): Promise<Buffer> {
    const key = await this.keyring();
    if (!key) throw new Error('The system offers no protected storage');
    return key;
  }

  /** Cached: a locked or missing keyring may show a dialog or take seconds. */
  private keyring(): Promise<Buffer | null> {
    this.key ??= this.readKey().catch(() => null);
    return this.key;
  }

  private async readKey(): Promise<Buffer> {
    // Loaded on first use to keep start-up fast.
    const { AsyncEntry } = await import('@napi-rs/keyring');
    // Not the kernel keyring, which is cleared at reboot.
    const options = { linux: { store: 'secret-service' as const } };
    const entry = new AsyncEntry(this.service, 'storage-key', options);
    const stored = await entry.getPassword();
    if (stored) return Buffer.from(stored, 'base64');
    const key = randomBytes(32);
    await entry.setPassword(key.toString('base64'));
    // Some keyrings accept a value without storing it, so read it back.
    if ((await entry.getPassword()) !== key.toString('base64')) throw new Error('The keyring keeps nothing');
    return key;
  }
}
