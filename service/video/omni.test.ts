/*
 * Submits OMNI videos to a running practice service and checks the rendered files, the wallet and
 * the refusals. One service and one signed-in client serve all the tests, so charges add up and a
 * scenario set in one test may reach the next.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PracticeService, startService } from '../startService';
import { follow, type PlainClient, plainClient } from '../testing/plainClient';
import { probeMedia } from './ffmpeg';

const folder = mkdtempSync(join(tmpdir(), 'orvanta-omni-'));
let service: PracticeService;
let client: PlainClient;
beforeAll(async () => {
  service = await startService();
  client = plainClient(service);
  await client.signIn();
});
afterAll(async () => {
  await service.stop();
  rmSync(folder, { recursive: true });
});

/**
 * The defaults make a valid body. `changes` is spread last, so a test can spoil a single field.
 */
const submit = (id: string, changes: object = {}) =>
  client.call('POST', '/client/generation/submit', {
    model: 'video_google_omni',
    client_request_id: id,
    prompt: '保温杯',
    duration: 4,
    aspect_ratio: '9:16',
    resolution: '1080P',
    ...changes,
  });

test('each task gives a video of its length and ratio, paid from the video wallet; a failed one is refunded', async () => {
  for (const id of ['rendered', 'cached']) {
    const task = await follow(client, (await submit(id)).body);
    const path = join(folder, `${id}.mp4`);
    writeFileSync(path, Buffer.from(await (await client.send(task.result_urls[0])).arrayBuffer()));
    // The second argument of closeTo is a number of digits, not a distance: 0.7 allows a
    // difference of about 0.1 seconds (10^-0.7 / 2).
    const facts = { seconds: expect.closeTo(4, 0.7), width: 360, height: 640, fps: 24, hasSound: true };
    expect(await probeMedia(path)).toEqual(facts);
  }
  // Set after the two good tasks, so that it strikes the third. The balance below then shows their
  // cost alone.
  await client.control('POST', '/scenarios', { name: 'taskFailed' });
  await follow(client, (await submit('failed')).body);
  expect(await client.get('/account/quota')).toMatchObject({
    image_remaining_balance: 500,
    video_remaining_balance: 496,
  });
});

// Each case spoils one field, so the refusal can be laid to it. A prompt of one space has to count
// as none.
test.each([{ duration: 5 }, { aspect_ratio: '1:1' }, { resolution: '4K' }, { prompt: ' ' }])(
  '%j is refused',
  async (changes) => {
    expect(await submit('wrong', changes)).toMatchObject({
      status: 400,
      body: { error_code: 'OMNI_INVALID_PARAMETERS', charged: false, terminal: true },
    });
  },
);
