/*
 * Runs the whole service in this process and talks to it over the network as a client would, with
 * the control address used to reset it, change prices and read what it recorded. One service is
 * shared by the file, and each test begins with a fresh state and a signed-in client. Balances
 * therefore count down from the 500 points that the main account starts with, and ids and charges
 * of one test don't reach the next.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { FormData } from 'undici';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { projectRoot } from './projectRoot';
import { type PracticeService, startService } from './startService';
import { aPoster, follow, type PlainClient, plainClient } from './testing/plainClient';

const submitPath = '/client/generation-v2/submit';
let service: PracticeService;
let client: PlainClient;

beforeAll(async () => {
  service = await startService();
});
afterAll(() => service.stop());
beforeEach(async () => {
  client = plainClient(service);
  // The reset drops all logins along with the rest of the state, so signing in has to follow it.
  // The password stays the same, as it is worked out once when the service starts.
  await client.control('POST', '/reset');
  await client.signIn();
});

test('from an uploaded picture to a downloaded result', async () => {
  const picture = readFileSync(join(projectRoot(), 'service/pictures/mug.webp'));
  const facts = { filename: '杯子.webp', kind: 'product', contentType: 'image/webp', size: picture.length };
  const slot = await client.post('/client/upload/prepare', facts);
  const upload = { objectKey: slot.object_key, uploadId: slot.upload_id };
  // Completing is refused while the bytes have not been sent yet; the same call succeeds after the
  // PUT.
  expect((await client.call('POST', '/client/upload/complete', upload)).status).toBe(409);
  await client.send(slot.upload_url, { method: 'PUT', headers: slot.headers, body: picture });
  const asset = await client.post('/client/upload/complete', upload);
  // Completing twice gives the same asset, so a client that lost the first answer may simply ask
  // again.
  expect(await client.post('/client/upload/complete', upload)).toEqual(asset);
  const stored = Buffer.from(await (await client.send(asset.url)).arrayBuffer());
  expect(stored.equals(picture)).toBe(true);

  const body = aPoster('road', {
    aspect_ratio: '3:4',
    aspectRatio: '1728x2304',
    resolution: '2K',
    image_refs: [{ role: 'reference_image', asset_id: asset.asset_id }],
  });
  const quote = await client.post('/client/generation-v2/quote', body);
  // `image_gpt_2_5` costs 1.5 points at 2K, and the quote, the submission and the recorded charge
  // must all name that figure.
  expect(quote).toMatchObject({ estimated_points: 1.5, normalized_parameters: { aspectRatio: '1728x2304' } });
  const submitted = await client.post(submitPath, body);
  expect(submitted).toMatchObject({ status: 'submitted', charged_points: 1.5 });
  const task = await follow(client, submitted);
  const result = await client.send(task.data.result_urls[0]);
  expect(result.headers.get('content-type')).toBe('image/jpeg');
  // The downloaded picture is measured itself, so the size that was asked for is checked in the
  // pixels and not only in the replies.
  expect(await sharp(await result.arrayBuffer()).metadata()).toMatchObject({ width: 1728, height: 2304 });

  // 500 points less 1.5.
  expect(await client.get('/account/quota')).toMatchObject({ image_remaining_balance: 498.5 });
  expect(await client.get('/account/history')).toMatchObject({
    total: 1,
    items: [{ task_id: task.task_id }],
  });
  expect(await client.control('GET', '/submissions/road')).toMatchObject({
    received: 1,
    accepted: 1,
    charges: [1.5],
    leaks: [],
  });
});

test('200 submissions at once are 200 tasks and charges, and sent again they are none', async () => {
  const ids = Array.from({ length: 200 }, (_, index) => `many-${index}`);
  // All requests are under way together, and `Promise.all` keeps the answers in the order of the
  // ids, which lets the two rounds be compared one by one below.
  const submitAll = () => Promise.all(ids.map((id) => client.post(submitPath, aPoster(id))));
  const first = await submitAll();
  expect(new Set(first.map((task) => task.task_id)).size).toBe(200);
  expect(await client.get('/account/quota')).toMatchObject({ image_remaining_balance: 300 });
  const again = await submitAll();
  expect(again.map((task) => task.task_id)).toEqual(first.map((task) => task.task_id));
  // 200 pictures at 1 point took 500 down to 300, and the second round must leave that as it is.
  expect(await client.get('/account/quota')).toMatchObject({ image_remaining_balance: 300 });
  expect(await client.get('/account/history')).toMatchObject({ total: 200 });
});

// The copies race each other, unlike the repeat above, where the first round had ended before the
// second began.
test('twenty copies of one request sent at once are one task and one charge', async () => {
  const copies = await Promise.all(
    Array.from({ length: 20 }, () => client.post(submitPath, aPoster('copied'))),
  );
  expect(new Set(copies.map((task) => task.task_id)).size).toBe(1);
  const submission = await client.control('GET', '/submissions/copied');
  expect(submission).toMatchObject({ received: 20, accepted: 1, charges: [1], bodyDiffers: false });
});

test('a copy with another body is refused here, and gets the first task on the older route', async () => {
  await client.post(submitPath, aPoster('id'));
  expect((await client.call('POST', submitPath, aPoster('id', { prompt: '别的' }))).status).toBe(409);
  // `image_gpt` costs 0.8 points at every tier. The second prompt differs, yet just one charge of
  // 0.8 may appear, and `bodyDiffers` records that the bodies were not the same.
  const older = { model: 'image_gpt', workspace: 'poster', client_request_id: 'older', prompt: '杯子' };
  const first = await client.post('/client/generation/submit', older);
  const second = await client.post('/client/generation/submit', { ...older, prompt: '别的' });
  expect(second.task_id).toBe(first.task_id);
  expect(await client.control('GET', '/submissions/older')).toMatchObject({
    charges: [0.8],
    bodyDiffers: true,
  });
});

test('a price that rises after the quote is refused until it is quoted again, under the same id', async () => {
  await client.post('/client/generation-v2/quote', aPoster('price'));
  // The quote was made at 1 point, and the price goes up to 3 before the submission arrives.
  await client.control('PATCH', '/prices', { image_gpt_2_5: { '1K': 3 } });
  const refused = await client.call('POST', submitPath, aPoster('price'));
  expect(refused).toMatchObject({ status: 409, body: { error_code: 'QUOTE_CHANGED' } });
  // A submission refused for its price leaves nothing behind under its id, which is why the same
  // id can be quoted and submitted again below.
  expect(await client.get('/client/generation-v2/requests/price')).toMatchObject({
    recovery_state: 'not_found',
  });
  expect(await client.post('/client/generation-v2/quote', aPoster('price'))).toMatchObject({
    estimated_points: 3,
  });
  expect(await client.post(submitPath, aPoster('price'))).toMatchObject({ charged_points: 3 });
});

test('accounts: who pays, who is refused, and whose ids are unknown', async () => {
  const sub = plainClient(service, 'sub');
  const other = plainClient(service, 'other');
  const empty = plainClient(service, 'empty');
  await Promise.all([sub.signIn(), other.signIn(), empty.signIn()]);
  const set = (count: number) => ({ workspace: 'multi_image', output_count: count });
  // Five pictures at 1 point come to exactly the sub-account's limit of 5 for a single task, which
  // is still allowed. The main account pays: 500 becomes 495.
  const task = await sub.post(submitPath, aPoster('sub', set(5)));
  expect(await client.get('/account/quota')).toMatchObject({ image_remaining_balance: 495 });
  // Six points pass the limit for one task, although the main account still has 495.
  expect((await sub.call('POST', submitPath, aPoster('sub-more', set(6)))).status).toBe(402);
  expect((await empty.call('POST', submitPath, aPoster('empty'))).status).toBe(402);
  // Being short of points is remembered as `rejected`, whereas a changed price leaves the id
  // `not_found`.
  expect(await empty.get('/client/generation-v2/requests/empty')).toMatchObject({
    recovery_state: 'rejected',
  });
  expect((await other.call('GET', task.query_path)).status).toBe(400);
  expect(await other.get('/client/generation-v2/requests/sub')).toMatchObject({ found: false });
  // The same id of another account names another submission.
  expect((await other.post(submitPath, aPoster('sub'))).task_id).not.toBe(task.task_id);
});

test('a body that breaks the published contract is refused, and the log says why', async () => {
  const wrong = aPoster('wrong', { aspect_ratio: '16:9', output_dir: 'C:\\图片' });
  expect((await client.call('POST', submitPath, wrong)).status).toBe(422);
  const entries = (await client.control('GET', '/log')).entries;
  // The refused submission is expected as the last entry, so no other client call may come between
  // it and reading the log.
  expect(entries.at(-1)).toMatchObject({
    path: submitPath,
    schemaErrors: expect.arrayContaining([
      expect.stringContaining('/aspectRatio'),
      expect.stringContaining('output_dir'),
    ]),
    leaks: ['output_dir', 'output_dir: Windows path'],
  });
});

// Each row changes one fact of the same upload, so a refusal can be traced to that fact. The row's
// two values also fill `%j` and `%i` in the test's name.
test.each([
  [{ filename: 'a.exe' }, 415],
  [{ kind: 'nothing' }, 400],
  [{ size: 21 * 1024 * 1024 }, 413],
])('an upload of %j is refused with %i', async (changes, status) => {
  const facts = { filename: 'a.png', kind: 'product', contentType: 'image/png', size: 9, ...changes };
  expect((await client.call('POST', '/client/upload/prepare', facts)).status).toBe(status);
});

test('files: a range, one outside the file, and a page that asks from the browser', async () => {
  const form = new FormData();
  form.set('kind', 'product');
  form.set('file', new File(['0123456789'], 'note.txt', { type: 'text/plain' }));
  // This call writes its headers by hand, so it needs a token of its own from another sign-in. The
  // `origin` header makes it look like a request from a page, and the answer must name that same
  // origin.
  const answer = await client.send('/client/upload/file', {
    method: 'POST',
    headers: {
      authorization: `Bearer ${(await client.signIn()).body.access_token}`,
      origin: 'http://127.0.0.1:1',
    },
    body: form,
  });
  expect(answer.headers.get('access-control-allow-origin')).toBe('http://127.0.0.1:1');
  const { url } = (await answer.json()) as { url: string };
  // A range of `-3` means the last three bytes: of ten bytes, numbered 0 to 9, those are 7 to 9.
  const part = await client.send(url, { headers: { range: 'bytes=-3' } });
  expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([
    206,
    'bytes 7-9/10',
    '789',
  ]);
  // Byte 10 is the first one past the end, so nothing can be sent.
  expect((await client.send(url, { headers: { range: 'bytes=10-' } })).status).toBe(416);
});
