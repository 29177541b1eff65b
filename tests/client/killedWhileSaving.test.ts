/*
 * Kills two clients again and again while both save pictures under the same names into one folder,
 * and checks after each restart what is left there. `known` collects the digest of every picture
 * that was ever offered, while `reported` holds what the pages were told in the current round.
 * Each pass of the loop first checks the round before it, then clears the folder and starts the
 * next kill.
 */
import { createHash, randomBytes, randomInt } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { launchClient, type TestClient } from './launchClient';

// A long run: ORVX_LONG_TESTS=1 npx vitest run --project client killedWhileSaving
const rounds = process.env.ORVX_LONG_TESTS ? 100 : 3;

let clients: TestClient[];
let folder: string;
beforeAll(async () => {
  const first = await launchClient();
  clients = [first, await launchClient({ service: first.service })];
  folder = join(first.root, '成品');
  mkdirSync(folder);
});
afterAll(async () => {
  // The first client owns the service that both use, so it is closed last.
  for (const client of clients?.toReversed() ?? []) await client.close();
});

const digest = (content: Uint8Array) => createHash('sha256').update(content).digest('hex');
const digestOf = (name: string) => digest(readFileSync(join(folder, name)));

/** Three pictures of a client's own, by the addresses under which its page shows them. */
async function ownPictures(client: TestClient) {
  const paths = [1, 2, 3].map((number) => join(client.root, `${number}.png`));
  for (const path of paths) writeFileSync(path, randomBytes(randomInt(1, 2_000_000)));
  const images = await client.page.evaluate((files) => orvanta.fileUrls(files), paths);
  return { images, digests: paths.map((path) => digest(readFileSync(path))) };
}

test(`two clients save under the same names and are killed, ${rounds} times`, {
  timeout: rounds * 20_000,
}, async () => {
  const older = randomBytes(1000);
  writeFileSync(join(folder, '1.png'), older);
  const known = new Set([digest(older)]);
  /** What the pages were told: the content that each file must have. */
  const reported = new Map<string, string>();

  // One pass more than there are kills: with 3 rounds, passes 0 to 2 kill and pass 3 only starts
  // the clients and checks.
  for (let round = 0; round <= rounds; round++) {
    if (round > 0) await Promise.all(clients.map((client) => client.start()));
    await vi.waitFor(() => expect(readdirSync(folder).filter((name) => name.startsWith('.'))).toEqual([]));
    // A file may be there without a report, but it must be whole: half a picture would have a
    // digest that is not in `known`.
    for (const name of readdirSync(folder)) expect(known).toContain(digestOf(name));
    for (const [path, expected] of reported) expect(digest(readFileSync(path))).toBe(expected);
    expect(digestOf('1.png')).toBe(digest(older));
    // Frees the names for the next round. `1.png` stays, so that number 1 is taken each time.
    for (const name of readdirSync(folder)) if (name !== '1.png') rmSync(join(folder, name));
    reported.clear();
    if (round === rounds) break;

    await Promise.all(
      clients.map(async (client) => {
        const { images, digests } = await ownPictures(client);
        // Added before the first save, because a kill can leave a finished file whose reply never
        // came.
        for (const picture of digests) known.add(picture);
        const request = { images, outputDir: folder, imageNumbers: [1, 2, 3] };
        let killed = false;
        const killing = wait(randomInt(500)).then(() => {
          // Set before the kill, so that the call it breaks off counts as expected and other
          // errors still fail the test.
          killed = true;
          return client.kill();
        });
        while (!killed) {
          const reply = await client.page
            .evaluate((wish) => orvanta.saveGeneratedImages(wish), request)
            .catch((error) => {
              if (killed) return null;
              throw error;
            });
          for (const { index, path, ok, error } of reply?.results ?? []) {
            expect([ok, error]).toEqual([true, '']);
            // Both clients share this map, so one path given to two pictures fails here.
            expect(reported.has(path)).toBe(false);
            reported.set(path, digests[index] ?? '');
          }
        }
        // The next round must not start a client whose kill is still going on.
        await killing;
      }),
    );
  }
});
