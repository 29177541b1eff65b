/*
 * Calls the client's own service functions inside its page, where requests take the same way as in
 * use, and compares their answers with what reached the service. The page code is loaded once;
 * before each test the service is reset and a new sign-in puts a fresh api into the page.
 * Functions given to evaluate run in the page, so they can use pageApi and api but get values from
 * here only as arguments. Ordered faults cover lost, late and refused requests.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { drive, requestLog } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { loadPageCode } from './loadPageCode';

/**
 * Gives the types to code that runs in the page; the value itself exists there after loadPageCode
 * and not in this process.
 */
declare const pageApi: typeof import('./pageApi');
/** The signed-in client, kept in the page. */
declare let api: ReturnType<typeof pageApi.createApiClient>;

let client: TestClient;
const { order } = drive(() => client);
let token: string;

beforeAll(async () => {
  client = await launchClient();
  await loadPageCode(client.page, 'tests/client/pageApi.ts', 'pageApi');
});
afterAll(() => client.close());

beforeEach(async () => {
  // The reset has to come before the login, so that the log and the session both start afresh for
  // the test.
  await client.control('POST', '/reset', {});
  token = await client.page.evaluate(async (login) => {
    const session = await pageApi.publicApi.login({ ...login, device_id: pageApi.getDeviceId() });
    // Stored as a global of the page, because a variable would be lost when this evaluate ends.
    // Later calls find it under the name api.
    Object.assign(globalThis, { api: pageApi.createApiClient({ accessToken: session.access_token }) });
    return session.access_token;
  }, client.service.login);
});

/** What has reached the service since the sign-in. */
const requests = async () => (await requestLog(client)).filter(({ path }) => path !== '/account/login');
/**
 * Cuts off the changing part of a storage address: a path such as /storage/uploads/x becomes
 * /storage. Paths with /upload/ in them do not match and stay whole.
 */
const lines = async () =>
  (await requests()).map(({ method, path }) => `${method} ${path.replace(/\/uploads\/.*/, '')}`);

/**
 * The request id is the one thing that differs between submissions, and tests use it to find the
 * matching record in the service.
 */
const aPoster = (client_request_id: string) => ({
  model: 'image_gpt_2_5',
  business_mode: 'domestic',
  workspace: 'poster',
  client_request_id,
  prompt: '夏日海边的保温杯',
  output_count: 1,
  aspect_ratio: '1:1',
  aspectRatio: '1024x1024',
  resolution: '1K',
  image_refs: [],
});

/** The failure of a call in the page, as far as it can leave it. */
interface Failure {
  /**
   * Is 0 when no answer arrived at all, so there is no HTTP status to give.
   */
  status: number;
  code: string;
  message: string;
}

/**
 * Gives the task id, or the failure as a plain object. The rejection is turned into a value inside
 * the page, where the error's status and payload can still be read.
 */
const submit = (id: string): Promise<Failure | string> =>
  client.page.evaluate(
    (body) =>
      api.submitGenerationV2(body).then(
        ({ task_id }) => task_id,
        ({ status, payload, message }) => ({ status, code: payload?.code, message }),
      ),
    aPoster(id),
  );

test('a submission cut off after it was sent reaches the service once', async () => {
  // The service accepts the task but the client never hears of it. It must report the failure
  // without sending again, as a second submission could be paid for twice.
  await order('replyLost');
  expect(await submit('r1')).toEqual({
    status: 0,
    code: 'network_error',
    message: '服务器连接失败，请稍后重试',
  });
  const record = await client.control('GET', '/submissions/r1');
  expect(record).toMatchObject({ received: 1, accepted: 1, leaks: [] });
  // Asking by the request id recovers the lost answer: the task found is the one the service had
  // accepted.
  const found = await client.page.evaluate(() => api.lookupGenerationV2Request('r1'));
  expect(found).toMatchObject({ recovery_state: 'accepted', task_id: (record as { taskId: string }).taskId });
});

test('a reading call without an answer is made once more, over the page itself', async () => {
  const readQuota = () =>
    client.page.evaluate(() =>
      api.fetchQuota().then(
        () => 'answered',
        (error) => error.payload?.code,
      ),
    );
  // One request is lost and the repetition is answered, which makes two lines in the log.
  await order('requestLost', { match: { path: '/account/quota' } });
  expect(await readQuota()).toBe('answered');
  expect(await lines()).toEqual(['GET /account/quota', 'GET /account/quota']);
  // Now each request is lost. The client gives up after its one repetition, so two more lines
  // bring the log to four.
  await order('requestLost', { match: { path: '/account/quota' }, times: 0 });
  expect(await readQuota()).toBe('network_error');
  expect(await lines()).toHaveLength(4);
});

/**
 * Uploads the same text file under a given upload configuration. The configuration call is
 * replaced, so it does not appear in the log and the lines hold the transfer alone.
 */
const upload = (config: object) =>
  client.page.evaluate((answer) => {
    const file = new File(['杯子'.repeat(1000)], '说明.txt', { type: 'text/plain' });
    const withConfig = { ...api, fetchUploadConfig: async () => answer };
    return pageApi.uploadFiles(withConfig, [file], 'ticket_attachment');
  }, config);

const DIRECT = ['POST /client/upload/prepare', 'PUT /storage', 'POST /client/upload/complete'];
const THROUGH_SERVICE = 'POST /client/upload/file';

test('a file goes straight to the storage, through the service, or the other way when one is closed', async () => {
  const addresses = [await upload({})];
  expect(await lines()).toEqual(DIRECT);
  addresses.push(...[await upload({ preferred_mode: 'server_proxy' })]);
  // The first three lines belong to the direct upload before, so they are skipped.
  expect((await lines()).slice(3)).toEqual([THROUGH_SERVICE]);
  // The storage refuses every attempt while the configuration still allows the direct way, so the
  // client has to turn to the service by itself.
  await order('putFails', { times: 0 });
  addresses.push(await upload({}));
  expect((await lines()).at(-1)).toBe(THROUGH_SERVICE);
  expect(new Set(addresses.flat()).size).toBe(3);
  // The service's record gives a hash for each request that carried a file; requests without one
  // fall away through the empty list. One distinct hash means that the content arrived unchanged
  // by either way.
  const arrived = (await requests()).flatMap((request) => request.upload?.sha256 ?? []);
  expect(new Set(arrived).size).toBe(1);
});

test('a large transparent picture arrives below the limit, on white', async () => {
  const limit = 5 * 1024 ** 2;
  const { size, corner } = await client.page.evaluate(async (max_bytes) => {
    const edge = 1800;
    const canvas = new OffscreenCanvas(edge, edge);
    const surface = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
    const pixels = surface.createImageData(edge, edge);
    const row = edge * 4;
    // The top 100 rows are left out and stay transparent. The noise is filled in by pieces of
    // 60,000 bytes, because getRandomValues refuses more than 65,536 at once.
    for (let start = row * 100; start < pixels.data.length; start += 60_000) {
      crypto.getRandomValues(pixels.data.subarray(start, start + 60_000));
    }
    // Noise that no format can shrink, below a transparent edge.
    for (let alpha = row * 100 + 3; alpha < pixels.data.length; alpha += 4) pixels.data[alpha] = 255;
    surface.putImageData(pixels, 0, 0);
    const png = await canvas.convertToBlob({ type: 'image/png' });
    const file = new File([png], '主图.png', { type: 'image/png' });
    const withLimit = { ...api, fetchUploadConfig: async () => ({ max_bytes }) };
    const [address = ''] = await pageApi.uploadFiles(withLimit, [file]);
    const arrived = await createImageBitmap(await pageApi.downloadResultImage(address));
    // The canvas still holds the noise and its transparent edge, so it is cleared before the
    // arrived picture is drawn; the corner read next is then that picture's own.
    surface.clearRect(0, 0, edge, edge);
    surface.drawImage(arrived, 0, 0);
    return { size: png.size, corner: [...surface.getImageData(20, 20, 1, 1).data] };
  }, limit);
  // Makes sure that the test means something: 1700 rows of 1800 pixels with three random bytes
  // each are about 9.18 million bytes, well above the limit of 5,242,880.
  expect(size).toBeGreaterThan(9_000_000);
  // The pixel at 20, 20 lies in the edge that was transparent. JPEG has no transparency, and
  // without a white ground the edge could turn black.
  expect(corner).toEqual([255, 255, 255, 255]);
  const stored = (await requests()).find(({ kind }) => kind === 'storage')?.upload;
  expect(stored?.type).toBe('image/jpeg');
  expect(stored?.size).toBeLessThan(limit);
});

test('an ended login ends an upload of many files at its first call', async () => {
  await order('loginExpired');
  const ended = await client.page.evaluate(() => {
    const files = ['a.png', 'b.png'].map((name) => new File(['x'], name, { type: 'image/png' }));
    // The error is examined inside the page, since isLoginExpiredError needs the error itself and
    // not a copy of its text.
    return pageApi
      .uploadFiles(api, files)
      .catch((error) => [error.message, pageApi.isLoginExpiredError(error)]);
  });
  expect(ended).toEqual(['登录状态已失效，请重新登录后重试', true]);
  // Neither the rest of the first file's calls nor the second file may follow once the login has
  // ended.
  expect(await requests()).toHaveLength(1);
});

test("the client's log holds the call, and nothing that lets somebody else sign in", async () => {
  await submit('r2');
  const log = readFileSync(join(client.userData, 'api_debug_2_0_1.log'), 'utf8');
  // Shows that the log was written and covers the call; without this, the absence of the secrets
  // would prove nothing.
  expect(log).toContain('/client/generation-v2/submit');
  for (const secret of [token, client.service.login.password]) expect(log).not.toContain(secret);
});

// Takes more than five minutes: ORVX_LONG_TESTS=1 npx vitest run --project client cloudCalls
test.runIf(process.env.ORVX_LONG_TESTS)(
  'a call that is held open for 310 seconds still answers',
  async () => {
    // The test's own limit of 400 seconds leaves 90 for the rest after the reply has been held for
    // 310.
    await order('replyLate', { value: 310 });
    expect(await submit('r3')).toMatch(/^v2_/);
  },
  400_000,
);

test('pictures are padded to a size on white, and one that fits or is unreadable stays as it is', async () => {
  const seen = await client.page.evaluate(async () => {
    const black = (width: number, height: number) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      canvas.getContext('2d')?.fillRect(0, 0, width, height);
      return canvas.toDataURL();
    };
    // A wide picture that needs padding, a square one that already has the shape of 40x40, and
    // data that is no picture.
    const images = [black(20, 10), black(8, 8), 'data:image/png;base64,AAAA'];
    // The last two must come back as the same strings. Taking off the first result shifts the
    // others by one, hence the comparison with index + 1.
    const [padded = '', ...others] = await pageApi.normalizeProductGptFastAssets(images, '40x40');
    const bitmap = await createImageBitmap(await (await fetch(padded)).blob());
    const surface = new OffscreenCanvas(40, 40).getContext('2d');
    // Read at x = 20, the padded picture is white at y = 5, black in the middle at 20 and white
    // again at 35, so the padding lies both above and below.
    surface?.drawImage(bitmap, 0, 0);
    return {
      size: [bitmap.width, bitmap.height],
      column: [5, 20, 35].map((y) => surface?.getImageData(20, y, 1, 1).data[0]),
      kept: others.map((image, index) => image === images[index + 1]),
    };
  });
  expect(seen).toEqual({ size: [40, 40], column: [255, 0, 255], kept: [true, true] });
});
