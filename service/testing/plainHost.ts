import type { PlainClient } from './plainClient';

interface ApiRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: unknown;
}

interface SaveRequest {
  images: string[];
  outputDir?: string;
}

/**
 * Stands in for the client's host when a page's code runs in Node: carries calls to the practice service, and saves
 * pictures, of which it only keeps the names. It can be killed at any moment of its work, counted from 1: each call
 * has one before it is carried out, and one before it is answered.
 */
export function plainHost({ send }: PlainClient, killedAt = Infinity) {
  /** Every picture saved, by its path; a second copy has a path of its own. */
  const files: string[] = [];
  let moments = 0;
  let underWay = 0;
  let busySince = 0;
  let busyBefore = 0;

  /** A dead host answers nobody. */
  async function passMoment(): Promise<void> {
    moments += 1;
    if (moments >= killedAt) await new Promise(() => {});
  }

  async function carryOut<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    if (underWay === 0) busySince = performance.now();
    underWay += 1;
    try {
      await passMoment();
      const answer = await work();
      await passMoment();
      return answer;
    } finally {
      underWay -= 1;
      if (underWay === 0) busyBefore += performance.now() - busySince;
    }
  }

  async function saveOne(image: string, index: number, folder: string) {
    const reply = await send(image);
    if (!reply.ok) return { index, ok: false, path: '', error: '保存下载失败', stage: 'download' as const };
    const path = `${folder}/${files.length + 1}.png`;
    files.push(path);
    return { index, ok: true, path, error: '' };
  }

  return {
    files,
    isAlive: () => moments < killedAt,
    /** For how many milliseconds calls have been under way. */
    busyTime: () => busyBefore + (underWay > 0 ? performance.now() - busySince : 0),
    bridge: {
      apiRequest: ({ url, method, headers, body }: ApiRequest) =>
        carryOut(async () => {
          try {
            const reply = await send(url, { method, headers, body: body as string });
            const { ok, status, statusText } = reply;
            return { ok, status, statusText, body: await reply.text() };
          } catch {
            return { ok: false, status: 0, statusText: 'network-error', body: '{}' };
          }
        }),
      saveGeneratedImages: ({ images, outputDir = '' }: SaveRequest) =>
        carryOut(async () => {
          const results = await Promise.all(images.map((image, index) => saveOne(image, index, outputDir)));
          const savedPaths = results.map(({ path }) => path);
          const failures = results.flatMap(({ error }) => error || []);
          const savedCount = savedPaths.filter(Boolean).length;
          return { results, savedPaths, failures, savedCount, expectedCount: images.length };
        }),
      fileUrls: async (paths: string[]) => paths.map((path) => `orvx-local://${path}`),
      localPreviewExists: async (file: string) => files.includes(file.replace('orvx-local://', '')),
    },
  };
}
