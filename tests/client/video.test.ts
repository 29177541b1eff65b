/*
 * Runs the video code inside a real client's page and checks its requests, charges and resulting
 * files against the practice service. The setup writes a short video, loads `videoApi` into the
 * page, signs in through it and leaves `api` and `source` there as globals for the tests. Result
 * addresses travel back to the test, where `saveAndPlay` saves and plays them through the host.
 * The screen itself stays signed out until the last test, which looks at the visible video pages.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { VideoCapability } from '../../contracts/video/videoCapabilities';
import { videoFile } from '../../service/video/videoFile';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { loadPageCode } from './loadPageCode';
import { signIn } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

/**
 * A type only. The value is a global of the page, so it can be used inside `evaluate` callbacks
 * and nowhere else.
 */
declare const videoApi: typeof import('./videoApi');
/** Kept in the page: a signed-in client, and a video of two seconds. */
declare const api: ReturnType<typeof videoApi.createApiClient>;
declare const source: File;

/**
 * For replies typed as unknown, of which a single field is read.
 */
type Fields = Record<string, unknown>;

let client: TestClient;
let sourcePath: string;
const { axeViolations, openPage, screenshots } = drive(() => client);

beforeAll(async () => {
  client = await launchClient();
  // Lies in the client's own folder, which is known only after the launch. The host later measures
  // this same file by its path.
  sourcePath = join(client.root, '来源.mp4');
  await videoFile({ prompt: '保温杯', ratio: '9:16', seconds: 2 }).write(sourcePath);
  // Has to come before the code that uses it. A page load would drop these globals, so the tests
  // don't reload.
  await loadPageCode(client.page, 'tests/client/videoApi.ts', 'videoApi');
  // Arguments are serialised on their way into the page, so the bytes go as a plain array of
  // numbers and become a `File` again there.
  await client.page.evaluate(
    async ({ login, bytes }) => {
      // A sign-in by request alone: it yields a token for `api` and leaves the form on the screen
      // untouched. The jobs below are charged to this account.
      const session = await videoApi.publicApi.login({
        ...login,
        username: 'other',
        device_id: 'video-test',
      });
      const api = videoApi.createApiClient({ accessToken: session.access_token });
      // Local names end with this call; as properties of `globalThis` they are there for the later
      // ones.
      Object.assign(globalThis, {
        api,
        source: new File([new Uint8Array(bytes)], '来源.mp4', { type: 'video/mp4' }),
      });
    },
    { login: client.service.login, bytes: [...readFileSync(sourcePath)] },
  );
});
afterAll(() => client?.close());

/**
 * Counts across the tests, so that no two results share a path. A voice saved second goes to
 * `Downloads/2.mp3`.
 */
let saved = 0;

/** Saves a result through the save dialog and plays the file in the page. Gives its size and whole seconds. */
async function saveAndPlay(
  url: string | undefined,
  kind: 'video' | 'voice' | 'background' = 'video',
): Promise<string> {
  saved += 1;
  const path = join(client.home, `Downloads/${saved}.${kind === 'video' ? 'mp4' : 'mp3'}`);
  // The save dialog's answer has to lie ready before the request below opens it.
  client.user.willChoose(path);
  const reply = await client.page.evaluate((request) => orvanta.saveVideoToolResult(request), {
    url: url ?? '',
    kind,
    fileName: '结果',
  });
  // The path is the one chosen in the dialog, not one made from the suggested `fileName`.
  expect(reply).toEqual({ ok: true, canceled: false, path, error: '' });
  return client.page.evaluate(async (file) => {
    const [src] = await orvanta.fileUrls([file]);
    // Muted, because browsers may refuse to play sound without a user's gesture. Sound files go
    // through the same element.
    const video = Object.assign(document.createElement('video'), { src, muted: true });
    // Rejects when the file can't be decoded, so a result that was merely saved doesn't pass.
    await video.play();
    video.pause();
    // A file without a picture has no dimensions, so a voice of about two seconds gives `0x0 2s`.
    return `${video.videoWidth}x${video.videoHeight} ${Math.round(video.duration)}s`;
  }, path);
}

test("each model's request is accepted, charged once and gives a video that plays", async () => {
  const results = await client.page.evaluate(async () => {
    // The practice service finishes a task at its second query.
    const finish = async (submitted: unknown, query = (id: string) => api.queryTask(id)) => {
      const id = String((submitted as Fields).task_id);
      // The first reply is dropped because the task isn't finished yet; the result is read from
      // the second. Motion transfer passes a query of its own.
      await query(id);
      return videoApi.resultUrlsFromResponse(await query(id))[0];
    };
    const upload = (file: File, kind: string) => videoApi.uploadMaterialReference(api, file, kind);
    // The picture comes from the page's own server, so no file has to be handed in from the test.
    const photo = await (await fetch('/showcase/v6/mug.jpg')).blob();
    const image = await upload(new File([photo], 'mug.jpg', { type: 'image/jpeg' }), 'image');
    const video = await upload(source, 'video');
    const { capabilities } = (await api.fetchVideoCapabilities()) as { capabilities: VideoCapability[] };
    // Each submission gets an id of its own. The service keeps its record by that id, so reusing
    // one would merge two submissions.
    const common = (client_request_id: string) => ({ business_mode: 'domestic', client_request_id });

    // The duration is a string here, while the other requests use numbers. With 16:9 and `10` the
    // result is `640x360 10s`.
    const omni = {
      model: 'video_google_omni',
      prompt: '保温杯',
      duration: '10',
      aspect_ratio: '16:9',
      resolution: '720p',
      images: image.url,
    };

    // The motion options are joined with the general capabilities, and the capability for the
    // submission is then looked up in the joined list.
    const merged = videoApi.mergeMotionTransferOptions(capabilities, await api.fetchMotionTransferOptions());
    // Names no aspect ratio. The result has the shape and length of the source video, `360x640
    // 2s`.
    const motion = {
      model: 'video_runninghub_motion_transfer',
      video_url: video.url,
      image_url: image.url,
      reference_images: [{ ...image, start_time_seconds: 0 }],
      duration: 2,
      resolution: '480P',
      params: {
        frame_rate: 24,
        output_resolution: '480P',
        quality_mode: 'fast',
        jitter_strength: 0.5,
        pose_strength: 0.5,
      },
    };

    const { models } = await api.getGenerationV2Capabilities({ model: 'video_minimax_h3' });
    // Built from a draft as the form would hold it. The material is named by its `asset_id`, not
    // by an address, and has to be `ready`. A ratio of 1:1 and a duration of 4 come back as
    // `360x360 4s`.
    const h3 = videoApi.buildMinimaxH3Request({
      generationRoute: 'v2',
      capability: { ...models[0], generationRoute: 'v2' },
      businessMode: 'crossBorder',
      clientRequestId: 'h3',
      draft: {
        prompt: '保温杯',
        duration: 4,
        resolution: '2K',
        ratio: '1:1',
        materialMode: 'references',
        materials: [{ role: 'reference_video', status: 'ready', asset_id: video.asset_id }],
      },
    });
    // The quote is asked for with the very request that is submitted below, and its fingerprint
    // goes along. Changing `h3` in between would part the price from the request.
    const quote = videoApi.quoteFingerprintAndPoints(await api.quoteGenerationV2(h3), h3);

    const { job_id: jobId = '' } = await api.submitTolmoVideo({
      ...common('sku'),
      sku_id: 'wan_3_0_prime_720p',
    });
    // As in `finish`, the first query only moves the job on; the second one returns it finished.
    await api.getTolmoVideoJob(jobId);
    const job = await api.getTolmoVideoJob(jobId);

    // The elements are awaited one after another, so the results stand in this order, which the
    // expected sizes below follow. The job submitted earlier comes last.
    return [
      await finish(await api.submitVessa41({ ...omni, ...common('omni') }, capabilities[0])),
      await finish(
        await api.submitMotionTransfer(
          { ...motion, ...common('motion') },
          videoApi.findMotionTransferCapability(merged),
        ),
        api.queryMotionTransferTask,
      ),
      await finish(await api.submitGenerationV2({ ...h3, quote_fingerprint: quote.fingerprint })),
      await finish(await api.submitVideoUpscale({ ...common('upscale'), video_url: video.url })),
      await finish(
        await api.submitVideoReplace({ ...common('replace'), video_url: video.url, image_url: image.url }),
      ),
      videoApi.isVideoJobDeliverable(job) ? job.video_url : undefined,
    ];
  });
  const played = [];
  // Saved one at a time: each save scripts the answer to one dialog, and two at once could take
  // each other's.
  for (const url of results) played.push(await saveAndPlay(url));
  // The upscale doubles the source from 360x640 to 720x1280, while the replacement keeps its size.
  expect(played).toEqual([
    '640x360 10s',
    '360x640 2s',
    '360x360 4s',
    '720x1280 2s',
    '360x640 2s',
    '640x360 5s',
  ]);
  // One record for each result and no more. This needs the client's fresh service, so no
  // submission may come before this test.
  expect(await submissions(client)).toEqual(results.map(() => PAID_ONCE));
  expect(await client.page.evaluate(() => api.fetchQuota())).toMatchObject({
    image_remaining_balance: 500,
    video_remaining_balance: 480,
  });
});

test("the service's refusal of OMNI parameters is recognised as free of charge", async () => {
  const isRecognised = await client.page.evaluate(() => {
    const request = {
      model: 'video_google_omni',
      workspace: 'video',
      client_request_id: 'odd',
      prompt: '杯子',
      duration: 7,
    };
    // An accepted request gives `false` and fails the test. The check is passed as the second
    // handler, so it sees just the rejection of the submission.
    return api.submitGeneration(request).then(() => false, videoApi.isOmniParameterRefusal);
  });
  expect(isRecognised).toBe(true);
});

test('an uploaded video is quoted and processed by the tools, and the jobs are listed', async () => {
  const { jobs, quoted, listed } = await client.page.evaluate(async () => {
    // The upload takes three steps: these facts get a slot, the bytes go to the slot's address,
    // and completing it by `object_key` gives the asset that the tools work on.
    const facts = { fileName: source.name, contentType: source.type, size: source.size, kind: 'video' };
    const slot = (await api.prepareVideoToolsUpload(facts)) as { upload_url: string; object_key: string };
    await api.uploadVideoToolsFile(slot.upload_url, source);
    const { asset_id } = (await api.completeVideoToolsUpload({ objectKey: slot.object_key })) as {
      asset_id: string;
    };
    const { preparation_id } = (await api.prepareVideoTool({ asset_id, client_request_id: 'prepare' })) as {
      preparation_id: string;
    };
    // One preparation serves the three tools below; its quotes hold a price for each tool and
    // resolution.
    const preparation = (await api.getVideoToolPreparation(preparation_id)) as {
      status: string;
      quotes: { tool: string; resolution: string; points: string }[];
    };
    const [jobs, quoted] = [[] as ReturnType<typeof videoApi.parseVideoToolJob>[], [] as unknown[]];
    for (const [tool = '', resolution = ''] of [
      ['enhance_fast', '1080p'],
      ['erase_refined', 'source'],
      ['separate_voice', 'source'],
    ]) {
      // A missing quote adds `undefined`, which keeps the positions in step with `jobs`, so that
      // prices and charges are compared pair by pair.
      quoted.push(videoApi.videoToolQuoteFor(preparation, tool, resolution)?.points);
      // The tool's name also serves as the request id, which is unique because each tool runs
      // once.
      const request = { preparation_id, tool, resolution, client_request_id: tool };
      let job = videoApi.parseVideoToolJob(await api.submitVideoTool(request), { requestId: tool, tool });
      // Asks again without a pause. Each query replaces `job`, so the loop ends with the first
      // state that needs no further sync.
      while (videoApi.videoToolJobNeedsSync(job))
        job = videoApi.parseVideoToolJob(await api.getVideoToolJob(job.job_id));
      jobs.push(job);
    }
    // The list is newest first. With `before` set to 2, the third and second jobs drop out and
    // `enhance_fast`, the first, is left.
    const list = async (before?: number) =>
      videoApi.parseVideoToolHistory(await api.listVideoToolJobs(before)).items.map(({ tool }) => tool);
    return { jobs, quoted, listed: [await list(), await list(2)] };
  });
  // What was charged is exactly what had been quoted, in the order of the loop.
  expect(jobs.map((job) => job.charged_points)).toEqual(quoted);
  expect(listed).toEqual([['separate_voice', 'erase_refined', 'enhance_fast'], ['enhance_fast']]);
  const played = [];
  // Three jobs give four files, since separating the voice yields two sound files.
  for (const { url, kind } of jobs.flatMap(({ outputs }) => outputs))
    played.push(await saveAndPlay(url, kind));
  // For the upright source, `1080p` sets the shorter side, hence 1080x1920. Erasing at `source`
  // keeps 360x640.
  expect(played).toEqual(['1080x1920 2s', '360x640 2s', '0x0 2s', '0x0 2s']);
});

test('every script, dictation and watermark call finds its route, and stored documents come back', async () => {
  const replies = await client.page.evaluate(async () => {
    // Takes the promise itself, so that a call can stand inside the one that needs its id.
    const idOf = async (reply: Promise<unknown>) => String(((await reply) as Fields).id);
    // The replies don't matter here, only that no call is rejected: one failure rejects the whole
    // test. None depends on another, so they run together.
    await Promise.all([
      api.analyzeVideoScriptImages({}),
      api.analyzeVideoScriptAssets({}),
      api.generateVideoScript({}),
      api.estimateHelpWrite({}),
      api.getVideoCreatorSkills(),
      api.getVideoToolsCapabilities(),
      api.getTolmoVideoSkus(),
      api.quoteTolmoVideo({ sku_id: 'wan_3_0_prime_480p' }),
      api.listHelpWriteDrafts(),
    ]);
    const breakdown = await idOf(api.breakdownReferenceVideo({}));
    // Awaited before the document is read back below; otherwise the old text could be returned.
    await api.updateReferenceVideoBreakdown(breakdown, { style: '明快' });
    const analysis = await idOf(api.analyzeHelpWriteMaterials({}));
    await api.updateHelpWriteAnalysis(analysis, { summary: '改过' });
    // The address is given here once. `recoverHiddenWatermark` later gets just the key and has to
    // bring the address back.
    await api.queryHiddenWatermark('https://video.example.com/1', 'mark/1');
    return [
      await api.getReferenceVideoBreakdown(breakdown),
      await api.getHelpWriteMaterialTask(analysis),
      await api.getHelpWriteScriptTask(await idOf(api.generateHelpWriteScripts({ text: '台灯' }))),
      await api.getHelpWriteDraft(await idOf(api.saveHelpWriteDraft({ title: '草稿' }))),
      await api.recoverHiddenWatermark('mark/1'),
      await api.transcribeVoice(source),
    ];
  });
  // Compared by position, so the order must be that of the calls above. Fields that aren't named
  // here are ignored.
  expect(replies).toMatchObject([
    { shot_info: { style: '明快' } },
    { analysis: { summary: '改过' } },
    { scripts: [{ script: expect.stringContaining('台灯') }] },
    { draft: { title: '草稿' } },
    { link: 'https://video.example.com/1' },
    { text: expect.any(String) },
  ]);
});

test('the host measures a file that the user picked', async () => {
  // The handle keeps hold of the input for reading its file later. Being appended last is what
  // lets the protocol find it below.
  const input = await client.page.evaluateHandle(() =>
    document.body.appendChild(Object.assign(document.createElement('input'), { type: 'file' })),
  );
  // `setInputFiles` would hand over a copy of the bytes, which has no path.
  const protocol = await client.page.context().newCDPSession(client.page);
  // The protocol command needs an object id from its own session, so the same element is looked up
  // a second time.
  const { result } = await protocol.send('Runtime.evaluate', {
    expression: 'document.body.lastElementChild',
  });
  // Sets the file by its path on disk, as a user's choice would, so the host can find and measure
  // it.
  await protocol.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [sourcePath] });
  const facts = await input.evaluate((element) => {
    // Leaves the page as it was. The detached element still holds its file.
    element.remove();
    return orvanta.probeVideoToolFile(element.files?.[0] as File);
  });
  // With 0 digits `closeTo` accepts less than half a second of difference, so 1.6 passes and 2.5
  // doesn't. The other facts are exact.
  expect(facts).toEqual({ durationSeconds: expect.closeTo(2, 0), fps: 24, width: 360, height: 640 });
});

test('the video pages say that this client does not have them', async () => {
  // The pages are reached through the navigation, which needs a sign-in on the screen; the token
  // in `api` doesn't provide one.
  await signIn(client);
  await openPage('动作迁移');
  await client.page.getByText('本客户端不包含此功能').waitFor();
  await screenshots('not-included');
  expect(await axeViolations()).toEqual([]);

  // These two entries share one workspace.
  for (const title of ['视频处理', '字幕擦除', '视频处理']) {
    await openPage(title);
    // The note is looked up beside the heading of this title, so a heading left over from the
    // previous entry would fail. Coming back to the first title checks the change in both
    // directions.
    const note = client.page.getByRole('heading', { name: title }).locator('~ small');
    expect(await note.textContent()).toBe('这里不会提交任务或产生扣点。');
  }
});
