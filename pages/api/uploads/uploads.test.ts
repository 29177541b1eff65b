/*
 * Runs uploads against a client whose steps give scripted answers, and checks both the outcome and
 * the exact order of calls. Most tests build a client with uploadClient, start an upload and pass
 * it to outcomeOf, which runs the retry pauses on fake timers. The recorded steps then show which
 * channels were tried and how often. Two tests use the real client instead, over a replaced
 * orvanta global, to check time limits and requests that get no answer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { type ApiClient, createApiClient } from '../ApiClient';
import { fakeService, SERVICE } from '../testing/fakeService';
import { TransferTimeout } from '../transport/TransferTimeout';
import { uploadAssetFile } from './uploadAssetFile';
import { uploadFiles } from './uploads';

type Step = 'config' | 'prepare' | 'put' | 'complete' | 'server' | 'proof';

/**
 * Has neither an asset id nor a field that counts as the file's url, so a reference can't be made
 * from the preparation alone.
 */
const slot = { upload_url: 'https://store.test/1', object_key: 'k1', upload_id: 'u1' };
/**
 * Wrapped in data, so that each successful upload also goes through mergedReply.
 */
const asset = { data: { asset_id: 'a1', url: 'https://cdn.test/1.png' } };

/** A service whose steps answer as listed, one answer a call; the last one stays. Errors are thrown. */
function uploadClient(answers: Partial<Record<Step, unknown[]>> = {}) {
  const steps: string[] = [];
  const defaults: Record<Step, unknown[]> = {
    config: [{}],
    prepare: [slot],
    put: [undefined],
    complete: [asset],
    server: [asset],
    proof: [asset],
  };
  const answer = (step: Step) => async (request?: { kind?: string }) => {
    // Only a preparation has an object with a kind as its first argument, so it is noted as
    // "prepare product", for example, and the others by their bare name.
    steps.push(request?.kind ? `${step} ${request.kind}` : step);
    const list = answers[step] ?? defaults[step];
    // Answers are taken out of the list that the test passed in, so a list of several can't be
    // shared between clients.
    const next = list.length > 1 ? list.shift() : list[0];
    if (next instanceof Error) throw next;
    return next;
  };
  // Holds just the calls that uploads make; the cast hides that the rest of the client is absent.
  const client = {
    fetchUploadConfig: answer('config'),
    prepareUpload: answer('prepare'),
    completeUpload: answer('complete'),
    uploadToOss: answer('put'),
    uploadViaServer: answer('server'),
    uploadRechargeProof: answer('proof'),
  } as unknown as ApiClient;
  return { client, steps };
}

/**
 * The content begins as a GIF does, so it passes the picture check under any image type. Zeros
 * fill it up to the size, which can't be below the six bytes of that beginning.
 */
const aFile = (name = 'a.png', type = 'image/png', size = 6) =>
  new File(['GIF89a', new Uint8Array(size - 6)], name, { type });
/**
 * The detail sits in the payload, where the failure checks look for a reason besides the error's
 * own message.
 */
const refusal = (status: number, detail = '') => new ApiRequestError(status, { detail }, `HTTP ${status}`);
const times = (count: number, step: string): string[] => Array(count).fill(step);

beforeEach(() => {
  // The clock is faked along with the timers, so tests can also age the cached configuration.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** The outcome of an upload whose pauses take no time. */
async function outcomeOf(upload: Promise<unknown>) {
  // The handler is attached before the timers run; a rejection during them would otherwise count
  // as unhandled. A failed upload thus gives its message as the outcome.
  const outcome = upload.catch((error) => error.message);
  await vi.runAllTimersAsync();
  return outcome;
}

// An empty configuration leaves both channels open and prefers the direct one, so the server isn't
// needed here.
test('straight to the storage', async () => {
  const { client, steps } = uploadClient();
  const files = await outcomeOf(uploadFiles(client, [aFile()], 'product', { includeAssetIds: true }));
  expect(files).toEqual([{ url: 'https://cdn.test/1.png', assetId: 'a1' }]);
  expect(steps).toEqual(['config', 'prepare product', 'put', 'complete']);
});

test('through the service, when it prefers that; then the other ways, and the service once more', async () => {
  const broken = [refusal(502)];
  const { client, steps } = uploadClient({
    config: [{ preferred_mode: 'server_proxy' }],
    server: broken,
    put: [new Error('素材直传失败（HTTP 403）')],
  });
  // The last failure words the message: a 502 from the server asks the user to try later, where
  // the storage error would have pointed to the network.
  expect(await outcomeOf(uploadAssetFile(client, aFile(), 'product'))).toBe('素材上传失败，请稍后重试');
  // The completion is missing because no PUT succeeds. Each pass prepares anew and spends its
  // three tries.
  const directPass = ['prepare product', ...times(3, 'put')];
  expect(steps).toEqual([
    'config',
    ...times(3, 'server'),
    ...directPass,
    ...directPass,
    ...times(3, 'server'),
  ]);
});

// A 403 from the service would be final, but uploadDirectly replaces storage errors with one that
// isn't, so the server still gets its turn.
test('falls back to the service when the storage refuses', async () => {
  const { client, steps } = uploadClient({ put: [new Error('素材直传失败（HTTP 403）')] });
  expect(await outcomeOf(uploadFiles(client, [aFile()]))).toEqual(['https://cdn.test/1.png']);
  expect(steps.at(-1)).toBe('server');
});

test('a transfer that ran out of time is not repeated', async () => {
  const { client, steps } = uploadClient({ put: [new TransferTimeout()] });
  expect(await outcomeOf(uploadFiles(client, [aFile()]))).toBe('素材上传超时，请检查网络后重试');
  // Preparations are left out of the comparison. A second PUT, a completion or a server upload
  // would show up here.
  expect(steps.filter((step) => !step.startsWith('prepare'))).toEqual(['config', 'put']);
});

test('a large file gets more time', async () => {
  const apiRequest = vi.fn(async () => ({ ok: true, status: 200 }));
  vi.stubGlobal('orvanta', { apiRequest });
  const video = aFile('a.mp4', 'video/mp4', 5_000_000);
  // At 125 bytes a millisecond, transferLimitMs adds 40,000 ms for these 5,000,000 bytes.
  await createApiClient({ baseUrl: SERVICE }).uploadToOss('https://store.test/1', video);
  expect(apiRequest).toHaveBeenCalledWith(expect.objectContaining({ timeoutMs: 430_000 }));
});

test('a step that the service never answers is repeated', async () => {
  const slotReply = { ...slot, upload_url: `${SERVICE}/store` };
  const { calls } = fakeService({
    'POST /client/upload/prepare': [200, slotReply],
    'POST /client/upload/complete': [200, asset],
  });
  const { apiRequest } = orvanta;
  const silent = ['/client/upload/prepare', '/client/upload/complete'];
  orvanta.apiRequest = (request) => {
    // The first request to each listed path gets a promise that never settles, and removing the
    // path lets the next one through. Swallowed requests don't reach the fake service, so they are
    // absent from its calls.
    const place = silent.findIndex((path) => request.url.endsWith(path));
    // The service's own function is kept from before the replacement; calling the global here
    // would recurse.
    if (place < 0) return apiRequest({ ...request, body: undefined });
    silent.splice(place, 1);
    return new Promise(() => {});
  };
  const client = createApiClient({ baseUrl: SERVICE });
  expect(await outcomeOf(uploadAssetFile(client, aFile(), 'product'))).toMatchObject({ asset_id: 'a1' });
  expect(calls().slice(-3)).toEqual([
    'POST /client/upload/prepare',
    'PUT /store',
    'POST /client/upload/complete',
  ]);
});

test('the delay grows between attempts', async () => {
  const { client, steps } = uploadClient({ put: [new Error('x'), new Error('x'), undefined] });
  const upload = uploadAssetFile(client, aFile(), 'product');
  const puts = () => steps.filter((step) => step === 'put').length;
  // Each pair is a further wait and the PUTs made by then. The second comes at 250 ms and the
  // third at 750, which is 250 + 500, with a check one millisecond before each.
  for (const [after, count] of [
    [249, 1],
    [1, 2],
    [499, 2],
    [1, 3],
  ] as const) {
    await vi.advanceTimersByTimeAsync(after);
    expect(puts()).toBe(count);
  }
  expect(await upload).toMatchObject({ asset_id: 'a1' });
});

test('a completion that names no file is asked again, then a new place is prepared', async () => {
  // Three empty completions use up the tries of the first pass, and the fourth answer serves the
  // second pass.
  const { client, steps } = uploadClient({ complete: [{}, {}, {}, asset] });
  expect(await outcomeOf(uploadFiles(client, [aFile()]))).toHaveLength(1);
  const pass = ['prepare product', 'put', 'complete'];
  expect(steps).toEqual(['config', ...pass, 'complete', 'complete', ...pass]);
});

// Each row gives the answers, the message and the steps after the configuration. A refused kind is
// final only once its other names were refused too. The page sent with the 413 says nothing, so
// its status alone must be enough. With both channels closed nothing is tried, and the message
// comes from an undefined failure.
test.each<[string, Partial<Record<Step, unknown[]>>, string, string[]]>([
  [
    'a kind under none of its names',
    { prepare: [refusal(400, 'unsupported kind')] },
    '当前素材类型不支持上传',
    ['prepare scene', 'prepare product', 'prepare image'],
  ],
  [
    'a full disk, for which the host sends nothing,',
    {
      prepare: [
        new ApiRequestError(400, { code: 'records-not-saved', detail: '磁盘空间不足，请清理空间后重试' }),
      ],
    },
    '磁盘空间不足，请清理空间后重试。',
    ['prepare scene'],
  ],
  ['a refusal', { prepare: [refusal(403)] }, '素材上传失败，请检查网络后重试', ['prepare scene']],
  [
    'a file that is too large',
    { prepare: [refusal(413, '<html>')] },
    '素材文件过大，请压缩后重试',
    ['prepare scene'],
  ],
  [
    'a lost proof of upload',
    { complete: [new ApiRequestError(422, { error_code: 'UPLOAD_REUPLOAD_REQUIRED' }, '')] },
    '素材缺少当前账号的有效上传证明，请重新上传。',
    ['prepare scene', 'put', 'complete'],
  ],
  [
    'no open channel',
    { config: [{ direct_upload_enabled: 'off', server_upload_enabled: 0 }] },
    '素材上传失败，请检查网络后重试',
    [],
  ],
])('%s ends the upload at once', async (_, answers, message, steps) => {
  const upload = uploadClient(answers);
  expect(await outcomeOf(uploadFiles(upload.client, [aFile()], 'scene'))).toBe(message);
  expect(upload.steps).toEqual(['config', ...steps]);
});

test('an ended login keeps its own error, also while reading the configuration', async () => {
  const ended = new ApiRequestError(401, {}, '登录状态已失效，请重新登录后重试');
  for (const step of ['config', 'prepare', 'complete'] as const) {
    const { client } = uploadClient({ [step]: [ended] });
    // Compares the error object itself, since pages recognise a login error by it. The failure is
    // final in each of these steps, so no pause has to be run.
    await expect(uploadFiles(client, [aFile()])).rejects.toBe(ended);
  }
});

test('the configuration is read once a minute for each login, a failed reading included', async () => {
  // A 503 while reading the settings isn't an upload failure: the empty reply stands in and is
  // cached like a real one.
  const { client, steps } = uploadClient({ config: [refusal(503)] });
  const reads = () => steps.filter((step) => step === 'config').length;
  await uploadFiles(client, [aFile(), aFile()]);
  // The uploads themselves take no fake time, so the age is exact: still fresh at 59,999 ms, read
  // again at 60,000.
  vi.advanceTimersByTime(59_999);
  await uploadFiles(client, [aFile()]);
  expect(reads()).toBe(1);
  vi.advanceTimersByTime(1);
  await uploadFiles(client, [aFile()]);
  expect(reads()).toBe(2);
  // A second client has its own cache entry, so it reads the configuration although the first
  // one's is fresh.
  const other = uploadClient();
  await uploadFiles(other.client, [aFile()]);
  expect(other.steps[0]).toBe('config');
});

test('a single asset uses a given configuration, which then counts for 30 s', async () => {
  const { client, steps } = uploadClient();
  await uploadAssetFile(client, aFile(), 'product', { config: { preferred_mode: 'server_proxy' } });
  vi.advanceTimersByTime(29_999);
  await uploadAssetFile(client, aFile(), 'product');
  vi.advanceTimersByTime(1);
  await uploadAssetFile(client, aFile(), 'product');
  // The given configuration sends the first two uploads through the server. At 30,000 ms it has
  // lapsed, and the empty answer that replaces it leads back to the direct channel.
  expect(steps.slice(0, 4)).toEqual(['server', 'server', 'config', 'prepare product']);
});

const MB = 1024 ** 2;

// The limit comes as text to show that digits are read as a number. A PDF can't be shrunk like a
// picture, so 6 MB against 5 MB ends in a refusal.
test.each<[string, object, File, string]>([
  ['an unknown format', {}, aFile('a.exe', ''), '文件格式不支持，请更换服务端允许的文件后重试'],
  ['no extension', {}, aFile('photo'), '文件格式不支持，请更换服务端允许的文件后重试'],
  [
    'a document above the limit',
    { max_bytes: String(5 * MB) },
    aFile('a.pdf', 'application/pdf', 6 * MB),
    '素材文件过大，请压缩到 5MB 以内后重试',
  ],
])('%s is refused before anything is sent', async (_, config, file, message) => {
  const { client, steps } = uploadClient({ config: [config] });
  expect(await outcomeOf(uploadFiles(client, [file]))).toBe(message);
  expect(steps).toEqual(['config']);
});

test.each<[string, object, string]>([
  ['above the direct limit', { direct_video_max_bytes: MB }, '素材超过服务器直传上限（1 MiB）'],
  [
    'too large for the proxy, with no direct way',
    { video_max_bytes: MB, direct_video_max_bytes: null },
    '素材超过服务器代理上传上限，直传当前不可用',
  ],
])('a video %s is refused where limits apply', async (_, config, message) => {
  // The kind has no video in its name, so the file's type must be what selects the video limits.
  const film = aFile('a.mp4', 'video/mp4', 2 * MB);
  const upload = (respectDirectSizeLimits: boolean) =>
    outcomeOf(
      uploadAssetFile(uploadClient({ config: [config] }).client, film, 'reference', {
        respectDirectSizeLimits,
      }),
    );
  expect(await upload(true)).toBe(message);
  // The same file and configuration go through when the caller doesn't ask for the limits.
  expect(await upload(false)).toMatchObject({ asset_id: 'a1' });
});

test('a file that is gone is named', async () => {
  const file = aFile('主图.png');
  // The check reads the beginning through slice, so failing there imitates a file that has
  // vanished. The name needs no correction, so this same object, with its replaced method, reaches
  // the check.
  file.slice = () =>
    ({ arrayBuffer: () => Promise.reject(new DOMException('', 'NotReadableError')) }) as Blob;
  const { client } = uploadClient();
  expect(await outcomeOf(uploadAssetFile(client, file, 'product'))).toContain('「主图.png」');
  expect(await outcomeOf(uploadFiles(client, [file], 'recharge_proof'))).toContain('「主图.png」');
});

// The WebP row has a line break among its size bytes, which the pattern must accept as any other
// byte. The bitmap row has the three zeros that the pattern wants after BM and 13 bytes, while the
// sentence beginning with BMW doesn't. One AVIF row names its format only among the later brands.
test.each([
  ['\xff\xd8\xff\xe1\x12\x34Exif', 'photo.jpg', 'product', true],
  ['\x89PNG\r\n\x1a\n', 'saved as a JPEG.jpg', 'product', true],
  ['RIFF\x10\n\0\0WEBPVP8 ', 'a.webp', 'product', true],
  ['BM:\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0', 'a.png', 'product', true],
  ['\0\0\0\x1cftypmif1\0\0\0\0mif1avifmiaf', 'a.jpg', 'product', true],
  ['\0\0\0\x1cftypheic\0\0\0\0mif1MiHEheic', 'IMG_7310.jpg', 'product', false],
  ['BMW is a maker of cars', 'a.png', 'product', false],
  ['RIFF\x10\0\0\0WAVEfmt ', 'a.webp', 'product', false],
  // Support may need that very file.
  ['\0\0\0\x1cftypheic\0\0\0\0mif1MiHEheic', 'IMG_7310.jpg', 'ticket_attachment', true],
  ['a text', 'a.txt', 'product', true],
])('%j named %s, as %s: sent %s', async (content, name, kind, isSent) => {
  const types: Record<string, string> = { jpg: 'image/jpeg', png: 'image/png', webp: 'image/webp' };
  // Latin-1 turns each character into one byte; UTF-8 would make two of \xff and spoil the
  // signature. A .txt name gets no type and so skips the picture check.
  const file = new File([Buffer.from(content, 'latin1')], name, { type: types[name.split('.')[1] ?? ''] });
  // The storage fails on purpose, so an accepted file goes on to the server and that step shows
  // that it was sent.
  const { client, steps } = uploadClient({ put: [refusal(502)] });
  const outcome = await outcomeOf(uploadAssetFile(client, file, kind));
  expect(steps.includes('server')).toBe(isSent);
  expect(outcome).toEqual(isSent ? expect.anything() : expect.stringMatching(`^「${name}」无法识别为图片`));
});

test.each([
  ['a list of files', (client: ApiClient, file: File) => uploadFiles(client, [file])],
  ['a single asset', (client: ApiClient, file: File) => uploadAssetFile(client, file, 'product')],
])('%s: a JPEG picture that Windows has named .jfif is sent as .jpg', async (_, upload) => {
  const { client } = uploadClient();
  const prepare = vi.spyOn(client, 'prepareUpload');
  // The capital letters check that case is ignored. The GIF content still passes once the type has
  // become image/jpeg, since the check takes any known picture format.
  await outcomeOf(upload(client, aFile('杯子.JFIF', 'image/pjpeg')));
  expect(prepare.mock.lastCall?.[0]).toMatchObject({ filename: '杯子.jpg', contentType: 'image/jpeg' });
});

test('a proof of payment uses its own route', async () => {
  const { client, steps } = uploadClient();
  expect(await uploadFiles(client, [aFile()], 'recharge_proof')).toEqual(['https://cdn.test/1.png']);
  // Neither the configuration nor a preparation is asked for on this route.
  expect(steps).toEqual(['proof']);
});
