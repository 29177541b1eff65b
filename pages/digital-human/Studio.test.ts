// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../contracts/errors/ApiRequestError';
import { paidCalls } from '../../contracts/values/paidCalls';
import type { PlainRecord } from '../../contracts/values/records';
import type { ApiClient } from '../api/ApiClient';
import { beginAccountScope, currentAccountScope } from '../base/accountScope';
import { Studio } from './Studio';
import { EMPTY_FORM, listedAudios, type StudioForm, videoRequest } from './studioForm';
import { readTask } from './tasks/DigitalHumanTask';
import { TaskSubmitter } from './tasks/TaskSubmitter';
import { TaskTracker } from './tasks/TaskTracker';

// Holds a button for a second.
vi.mock('../base/withMinimumDuration', () => ({ withMinimumDuration: (work: unknown) => work }));

test('a script that is being written when the login ends reaches the next one, and is ordered once', async () => {
  let answer = (_: PlainRecord) => {};
  const generateDigitalHumanScript = vi.fn(() => new Promise<PlainRecord>((done) => (answer = done)));
  const client = { generateDigitalHumanScript } as unknown as ApiClient;
  const order = () => {
    beginAccountScope({ actor_user_id: 2 });
    const studio = new Studio(client);
    // Uploaded once more.
    const url = `https://cdn.test/${currentAccountScope().generation}`;
    studio.change({ productImage: { url, name: '水杯', file: '水杯' } });
    return { studio, end: studio.runScriptGeneration() };
  };
  const first = order();
  const second = order();
  beginAccountScope({ actor_user_id: 2 });
  const { getState } = new Studio(client);
  answer({ script: '口播' });
  await Promise.all([first.end, second.end]);
  expect(getState().form.drafts).toEqual([{ text: '口播', source: 'ai' }]);
  expect(generateDigitalHumanScript).toHaveBeenCalledOnce();
});

test('a rewritten script joins the list, but does not replace what was typed meanwhile', async () => {
  beginAccountScope({ actor_user_id: 1 });
  const rewriteDigitalHumanScript = vi.fn(async () => {
    studio.change({ script: '原文，再加一句' });
    return { script: '改写' };
  });
  const client = { rewriteDigitalHumanScript };
  const studio = new Studio(client as unknown as ApiClient);
  studio.change({ script: '原文' });
  await studio.runScriptRewrite();
  expect(studio.getState().form).toMatchObject({
    script: '原文，再加一句',
    drafts: [{ text: '改写', source: 'ai' }],
  });
  // An impatient click that goes on from before the end.
  await studio.runScriptRewrite();
  expect(rewriteDigitalHumanScript).toHaveBeenCalledOnce();
});

test('a script that was removed while others are being written does not come back', async () => {
  let calls = 0;
  const generateDigitalHumanScript = async () => {
    calls += 1;
    if (calls === 3)
      studio.change({ drafts: studio.getState().form.drafts.filter(({ text }) => text !== '1') });
    return { script: String(calls) };
  };
  const studio = openStudio({ generateDigitalHumanScript } as unknown as ApiClient, '');
  studio.change({ productName: '水杯', sellingPoints: '轻', count: '3' });
  await studio.runScriptGeneration();
  expect(studio.getState().form.drafts.map(({ text }) => text)).toEqual(['2', '3']);
});

test('after one of three scripts has failed, the next press orders what is missing, and the one after it all', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  let asked = '';
  const generateDigitalHumanScript = async ({ user_requirement }: PlainRecord) => {
    asked += /第 (\d) 条/.exec(String(user_requirement))?.[1];
    if (asked === '12') throw new ApiRequestError(422, { detail: '文案不合规' });
    return { script: asked };
  };
  const studio = openStudio({ generateDigitalHumanScript } as unknown as ApiClient, '');
  studio.change({ productName: '水杯', sellingPoints: '轻', count: '3' });
  for (const _ of ['fails', 'goes on', 'anew']) {
    await studio.runScriptGeneration();
    asked += ' ';
    vi.setSystemTime(Date.now() + 5_000);
  }
  expect(asked).toBe('12 23 123 ');
  vi.useRealTimers();
});

test('what rewrites and history records replace can be brought back, and that can be undone', async () => {
  const { client, sent } = service();
  client.rewriteDigitalHumanScript = async () => ({ script: '改写' });
  const studio = openStudio(client, 'a');
  await studio.submitTtsTasks();
  const photo = { url: 'https://cdn.test/mine.png', name: '我的', file: '' };
  studio.change({ script: '正在写的', photo });
  const own = studio.getState().form;
  expect(own.audioIds).toHaveLength(1);
  await studio.runScriptRewrite();
  for (const script of ['旧的', '更旧的'])
    studio.reuseHistoryRecord(
      readTask('video', { script, voice_id: 'v', avatar_image_url: 'https://cdn.test/old.png' }),
    );
  const { audioIds } = own;
  studio.change({ script: '更旧的，改过' });
  studio.takeBack();
  expect(studio.getState().form).toMatchObject({ script: '正在写的', photo, audioIds });
  studio.takeBack();
  expect(studio.getState().form).toMatchObject({ script: '更旧的，改过', audioIds: [] });

  // A video that is ordered meanwhile isn't ordered again.
  studio.change({ audioIds });
  await studio.submitVideoTasks();
  studio.takeBack();
  await studio.submitVideoTasks();
  expect(sent()).toBe('aa');
});

test('a running video is shown after a restart, unless the user has begun to write', async () => {
  const client = {
    getDigitalHumanOptions: async () => ({}),
    listDigitalHumanTtsTasks: async () => ({ items: [] }),
    listDigitalHumanHistory: async () => ({ items: [{ task_id: 'dhv_1', status: 'running' }] }),
  };
  const stepAfter = async (typed?: Partial<StudioForm>) => {
    localStorage.clear();
    const studio = new Studio(client as unknown as ApiClient);
    const loading = studio.loadDigitalHumanOptions();
    if (typed) studio.change(typed);
    await loading;
    await new Promise((resolve) => setTimeout(resolve));
    return studio.getState().step;
  };
  expect([await stepAfter(), await stepAfter({ productName: '水杯' })]).toEqual(['video', 'script']);
});

test.each([
  ['第二条', ['dhtts_2']],
  ['没有配音的文案', []],
])('a history record with the script %s is made again with the audios %j', (script, audioIds) => {
  beginAccountScope({ actor_user_id: 1 });
  const studio = new Studio({} as ApiClient);
  for (const [index, text] of ['第一条', '第二条'].entries()) {
    const audio = { task_id: `dhtts_${index + 1}`, status: 'succeeded', audio_url: 'https://cdn.test/a.mp3' };
    studio.tracker.upsertTask(readTask('tts', { ...audio, script_text: text, voice_id: 'v' }));
  }
  studio.change({ audioIds: ['dhtts_1'] });
  const record = { script, voice_id: 'v', avatar_image_url: 'https://cdn.test/a.png' };
  studio.reuseHistoryRecord(readTask('video', record));
  expect(studio.getState().form).toMatchObject({ script, audioIds });
});

test('what is known of a photo late leaves alone the one that a history record has brought meanwhile', async () => {
  let answer = (_: PlainRecord) => {};
  const checkDigitalHumanAvatar = () => new Promise<PlainRecord>((done) => (answer = done));
  const studio = openStudio({ checkDigitalHumanAvatar } as unknown as ApiClient, '');
  studio.change({ photo: { url: 'https://cdn.test/mine.png', name: '我的', file: '' } });
  const check = studio.runAvatarCheck();
  const record = { script: '旧的', voice_id: 'v', avatar_image_url: 'https://cdn.test/old.png' };
  studio.reuseHistoryRecord(readTask('video', record));
  const { form, message } = studio.getState();
  answer({ passed: true });
  await check;
  expect(studio.getState()).toMatchObject({ form, message });
});

/** A service that accepts voices and videos and finishes them at once, but answers the second order in `answers`. */
function service(answers: (orders: number) => ApiRequestError | undefined = () => undefined) {
  const orders: PlainRecord[] = [];
  const accept = (kind: string) => async (body: PlainRecord) => {
    orders.push({ task_id: `${kind}_${orders.length + 1}`, ...body });
    const error = answers(orders.length);
    if (error) throw error;
    return { status: 'succeeded', audio_url: 'https://cdn.test/a.mp3', ...orders.at(-1) };
  };
  const client = {
    submitDigitalHumanTtsTask: accept('dhtts'),
    submitDigitalHumanTask: accept('dhv'),
    listDigitalHumanTtsTasks: async () => ({ items: [] }),
    listDigitalHumanHistory: async () => ({ items: [] }),
  };
  return {
    client: client as unknown as ApiClient,
    sent: () => orders.map(({ script_text }) => script_text).join(''),
  };
}

const openStudio = (client: ApiClient, scripts: string) => {
  localStorage.clear();
  beginAccountScope({ actor_user_id: 1 });
  const studio = new Studio(client);
  studio.change({ drafts: [...scripts].map((text) => ({ text, source: 'ai' })), voiceId: 'v' });
  return studio;
};

test('one more script pays for one voice and one video', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { client, sent } = service();
  const studio = openStudio(client, 'ab');
  await studio.submitTtsTasks();
  await studio.submitVideoTasks();
  expect(sent()).toBe('abba');
  studio.change({ drafts: [...'abc'].map((text) => ({ text, source: 'ai' })) });
  await studio.submitTtsTasks();
  await studio.submitVideoTasks();
  expect(sent()).toBe('abbacc');
  // A click that goes on from before the end.
  await studio.submitTtsTasks();
  expect(sent()).toBe('abbacc');
  vi.setSystemTime(Date.now() + 5_000);
  await studio.submitTtsTasks();
  expect(sent()).toBe('abbaccabc');
  vi.useRealTimers();
});

test('after a script was changed and voiced again, no video is made of the earlier text', async () => {
  const { client, sent } = service();
  const studio = openStudio(client, 'ab');
  await studio.submitTtsTasks();
  studio.change({ drafts: [...'ac'].map((text) => ({ text, source: 'manual' })) });
  await studio.submitTtsTasks();
  await studio.submitVideoTasks();
  expect(sent()).toBe('abcca');
});

test('audios are listed in the order of their texts, whichever was voiced last, then earlier ones', () => {
  const made = [...'bcbax'].map((script_text, place) =>
    readTask('tts', { task_id: `${place}`, script_text }),
  );
  const drafts = [...'abc'].map((text) => ({ text, source: 'ai' as const }));
  expect(listedAudios({ ...EMPTY_FORM, drafts }, made).map(({ id }) => id)).toEqual([...'30124']);
});

test('a video gets no emotion of a voice that was chosen since', () => {
  const audio = readTask('tts', { script_text: 'a', voice_id: 'v' });
  const { body } = videoRequest({ ...EMPTY_FORM, voiceId: 'w', emotionId: 'happy' }, audio);
  expect(body).toMatchObject({ voice_id: 'v' });
  expect(body).not.toHaveProperty('emotion_id');
});

test.each([
  ['with status 503', () => Promise.reject(new ApiRequestError(503, ''))],
  ['in an answer with status 200', async () => ({ code: 500, message: '系统繁忙' })],
])(
  'voices from before a restart are not ordered again when listing them failed at first, %s',
  async (_, fail) => {
    const { client, sent } = service();
    const made = { task_id: 'dhtts', status: 'succeeded', audio_url: 'https://cdn.test/a.mp3' };
    vi.spyOn(client, 'listDigitalHumanTtsTasks')
      .mockImplementationOnce(fail)
      .mockResolvedValue({ items: [{ ...made, script_text: 'a', voice_id: 'v' }] });
    const studio = openStudio(
      { ...client, getDigitalHumanOptions: async () => ({ voices: [{ id: 'v' }] }) },
      'ab',
    );
    await studio.loadDigitalHumanOptions();
    await studio.submitTtsTasks();
    expect(sent()).toBe('b');
  },
);

test.each([
  ['listDigitalHumanTtsTasks', 'tts'],
  ['listDigitalHumanHistory', 'video'],
] as const)('while %s fails, the page goes on loading', async (list, kind) => {
  const { client } = service();
  vi.spyOn(client, list)
    .mockRejectedValueOnce(new ApiRequestError(503, ''))
    .mockResolvedValue({ items: [{ task_id: 'made', status: 'succeeded' }] });
  const studio = openStudio({ ...client, getDigitalHumanOptions: async () => ({}) }, '');
  expect(await studio.loadDigitalHumanOptions()).toBe(false);
  expect(await studio.loadDigitalHumanOptions()).toBe(true);
  expect(studio.tracker.getState()[kind]).toHaveLength(1);
  // An account without the right to it would ask for ever.
  studio.client[list] = () => Promise.reject(new ApiRequestError(403, { detail: '无权限' }));
  expect(await studio.loadDigitalHumanOptions()).toBe(true);
});

test('voices that become known while a press waits for the lists are not paid for again', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { client, sent } = service();
  const made = { task_id: 'dhtts', status: 'succeeded', audio_url: 'https://cdn.test/a.mp3' };
  const answer = Promise.resolve({ items: [{ ...made, script_text: 'a', voice_id: 'v' }] });
  let showVideos = (_: object) => {};
  const listDigitalHumanHistory = vi.fn(() => new Promise((resolve) => (showVideos = resolve)));
  const studio = openStudio(
    {
      ...client,
      getDigitalHumanOptions: async () => ({ voices: [{ id: 'v' }] }),
      listDigitalHumanTtsTasks: () => new Promise((resolve) => setTimeout(resolve, 20, answer)),
      listDigitalHumanHistory,
    },
    'a',
  );
  void studio.loadDigitalHumanOptions();
  await vi.waitFor(() => expect(listDigitalHumanHistory).toHaveBeenCalled(), { interval: 1 });
  const press = studio.submitTtsTasks();
  await vi.waitFor(() => expect(studio.tracker.getState().tts).toHaveLength(1));
  vi.setSystemTime(Date.now() + 20_000);
  showVideos({ items: [] });
  await press;
  expect(sent()).toBe('');
  await studio.submitTtsTasks();
  expect(sent()).toBe('a');
  vi.useRealTimers();
});

test('a press that waits for its price and the lists orders the voices that the form showed', async () => {
  const { client, sent } = service();
  const studio = openStudio(client, 'a');
  const { form } = studio.getState();
  studio.change({ drafts: [{ text: 'b', source: 'manual' }] });
  await studio.submitTtsTasks(form);
  expect(sent()).toBe('a');
});

test('after a restart, a long list of voiced scripts pays only for the one without a voice', async () => {
  const { client, sent } = service();
  const scripts = Array.from({ length: 100 }, (_, place) => String.fromCodePoint(0x4e00 + place)).join('');
  const voices = [...scripts].slice(1).map((script_text, place) => ({
    ...{ task_id: `old_${place}`, status: 'succeeded', audio_url: 'https://cdn.test/a.mp3' },
    ...{ script_text, voice_id: 'v' },
  }));
  client.listDigitalHumanTtsTasks = async (limit = 20, offset = 0) => ({
    items: voices.slice(offset, offset + limit),
  });
  openStudio(client, scripts);
  // It has the texts and the voice that were stored.
  await new Studio(client).submitTtsTasks();
  expect(sent()).toBe(scripts[0]);
});

test('after a restart while a number was being typed, the form shows the one that is ordered', () => {
  const { client } = service();
  openStudio(client, 'a').change({ speed: '5', volume: '' });
  expect(new Studio(client).getState().form).toMatchObject({ speed: '2', volume: '1' });
});

test('a history record ticks the voice that its video has, not a later one with another speed', () => {
  const { client } = service();
  const studio = openStudio(client, '');
  const voice = { script_text: 'a', voice_id: 'v', status: 'succeeded', audio_url: 'https://cdn.test/a.mp3' };
  for (const speed of [1, 1.5, 2])
    studio.tracker.upsertTask(readTask('tts', { ...voice, task_id: `x${speed}`, speed }));
  const video = { ...voice, speed: 1.5, avatar_image_url: 'https://cdn.test/old.png' };
  studio.reuseHistoryRecord(readTask('video', video));
  expect(studio.getState().form).toMatchObject({ speed: '1.5', audioIds: ['x1.5'] });
});

test('voices that are being made are not ordered again', async () => {
  const { client, sent } = service();
  const studio = openStudio(client, 'ab');
  studio.tracker.upsertTask(readTask('tts', { task_id: 'dhtts', script_text: 'a', voice_id: 'v' }));
  await studio.submitTtsTasks();
  await studio.submitTtsTasks();
  expect([sent(), studio.getState().message.text]).toEqual(['b', '']);
});

test.each([
  ["the service's refusal", 'abbc', new ApiRequestError(422, { detail: '文案不合规' })],
  ["a gateway's page", 'abc', new ApiRequestError(403, '<html>Forbidden</html>')],
  ['no answer', 'abc', new ApiRequestError(0, {})],
])('after %s to the second of three voices, two presses send %s', async (_name, orders, error) => {
  const { client, sent } = service((count) => (count === 2 ? error : undefined));
  const studio = openStudio(client, 'abc');
  await studio.submitTtsTasks();
  await studio.submitTtsTasks();
  expect(sent()).toBe(orders);
});

test('a voice that never reached the service can be ordered again after the wait', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { client, sent } = service((count) => (count === 1 ? new ApiRequestError(503, '') : undefined));
  const studio = openStudio(client, 'a');
  await studio.submitTtsTasks();
  await studio.submitTtsTasks();
  expect(sent()).toBe('a');
  const sentAt = Date.now();
  vi.setSystemTime(sentAt + paidCalls.others.limitMs);
  await studio.tracker.reconcilePendingJournal();
  await studio.submitTtsTasks();
  expect(sent()).toBe('a');
  vi.setSystemTime(sentAt + 22 * 60_000);
  // A failure in an answer with status 200 lists nothing, and proves nothing.
  vi.spyOn(client, 'listDigitalHumanTtsTasks').mockResolvedValueOnce({ code: 500, message: '系统繁忙' });
  await studio.tracker.reconcilePendingJournal();
  await studio.submitTtsTasks();
  expect(sent()).toBe('a');
  await studio.tracker.reconcilePendingJournal();
  await studio.submitTtsTasks();
  expect(sent()).toBe('aa');
  vi.useRealTimers();
});

test('after a new sign-in, a press for the same script, whose reply was lost, repeats its request', async () => {
  const generateDigitalHumanScript = vi
    .fn()
    .mockRejectedValueOnce(new ApiRequestError(503, {}))
    .mockResolvedValue({ script: '口播' });
  const client = { generateDigitalHumanScript } as unknown as ApiClient;
  const studio = openStudio(client, '');
  studio.change({ productName: '水杯', sellingPoints: '轻', requirement: '活泼', duration: '45' });
  await studio.runScriptGeneration();
  const next = openStudio(client, '');
  await next.runScriptGeneration();
  expect(next.getState().form.script).toBe('口播');
  const [[lost], [repeated]] = generateDigitalHumanScript.mock.calls as [[PlainRecord], [PlainRecord]];
  expect(repeated).toEqual(lost);
});

test('written scripts survive a restart', () => {
  const studio = openStudio(service().client, 'ab');
  studio.change({ script: 'c' });
  expect(new Studio(studio.client).getState().form).toMatchObject({
    script: 'c',
    drafts: [{ text: 'a' }, { text: 'b' }],
  });
});

test('a script that arrives after another account has signed in stays with its own', async () => {
  const rewriteDigitalHumanScript = async () => {
    beginAccountScope({ actor_user_id: 2 });
    return { script: '改写' };
  };
  const studio = openStudio({ rewriteDigitalHumanScript } as unknown as ApiClient, '');
  studio.change({ script: '原文' });
  await studio.runScriptRewrite();
  const scriptOf = (actor_user_id: number) => {
    beginAccountScope({ actor_user_id });
    return new Studio(studio.client).getState().form.script;
  };
  expect([scriptOf(1), scriptOf(2)]).toEqual(['改写', '']);
});

test('options that failed to load with status 200 leave the chosen voice', async () => {
  const getDigitalHumanOptions = async () => ({ code: 500, message: '系统繁忙' });
  const studio = openStudio({ getDigitalHumanOptions } as unknown as ApiClient, '');
  expect(await studio.loadDigitalHumanOptions()).toBe(false);
  expect(studio.getState()).toMatchObject({ form: { voiceId: 'v' }, options: { received: false } });
});

test('a while without any voices leaves the chosen one, also for the next start', async () => {
  const { client } = service();
  const studio = openStudio(
    { ...client, getDigitalHumanOptions: async () => ({ voices: [] }) } as ApiClient,
    '',
  );
  await studio.loadDigitalHumanOptions();
  expect(new Studio(client).getState().form.voiceId).toBe('v');
});

test('a slow request for the options that fails does not undo a later one', async () => {
  let fail = (_: Error) => {};
  const getDigitalHumanOptions = vi
    .fn(async () => ({ voices: [{ id: 'v' }] }))
    .mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  const { client } = service();
  const studio = openStudio({ ...client, getDigitalHumanOptions } as ApiClient, '');
  const slow = studio.loadDigitalHumanOptions();
  const later = studio.loadDigitalHumanOptions();
  await Promise.resolve();
  fail(new ApiRequestError(503, ''));
  await slow;
  expect(studio.getState().options.received).toBe(await later);

  // Repeated in the background, it would otherwise be read out each time.
  studio.client.getDigitalHumanOptions = () => Promise.reject(new ApiRequestError(503, ''));
  await studio.loadDigitalHumanOptions();
  const { optionsError } = studio.getState();
  void studio.loadDigitalHumanOptions();
  expect([studio.getState().optionsError, optionsError]).toEqual([optionsError, expect.stringMatching(/./)]);
});

test('an order without a reply is said to be looked up until it is found', async () => {
  localStorage.clear();
  beginAccountScope({ actor_user_id: 1 });
  const items: PlainRecord[] = [];
  let sent: PlainRecord = {};
  const client = {
    listDigitalHumanTtsTasks: async () => ({ items }),
    async submitDigitalHumanTtsTask(body: PlainRecord) {
      sent = body;
      throw new ApiRequestError(500, {});
    },
  };
  const studio = new Studio(client as unknown as ApiClient);
  studio.change({ script: '口播', voiceId: 'v' });
  await studio.submitTtsTasks();
  expect(studio.getState().message.text).toBe('音频任务正在后台确认，其他文案仍可继续提交。');
  items.push({ ...sent, task_id: 'dhtts_1', status: 'succeeded', audio_url: 'https://cdn.test/a.mp3' });
  await studio.tracker.reconcilePendingJournal();
  expect(studio.getState().message.text).toBe('');
});

test.each([
  ['tts', 0, '已找回 1 个任务，其他文案仍可继续提交。'],
  ['video', 408, '已找回 1 个任务，其他内容仍可继续提交。'],
] as const)(
  'a %s order that was made before its own reply failed is not said to be looked up',
  async (kind, status, text) => {
    localStorage.clear();
    beginAccountScope({ actor_user_id: 1 });
    const items: PlainRecord[] = [];
    const submit = async (body: PlainRecord) => {
      items.push({ ...body, task_id: 'dh_1', status: 'succeeded' });
      await tracker.reconcilePendingJournal();
      throw new ApiRequestError(status, {});
    };
    const list = async () => ({ items });
    const client = {
      listDigitalHumanTtsTasks: list,
      listDigitalHumanHistory: list,
      submitDigitalHumanTtsTask: submit,
      submitDigitalHumanTask: submit,
    };
    const tracker = new TaskTracker(client as unknown as ApiClient, () => {});
    const said = await new TaskSubmitter(tracker).submit(kind, [{ body: { script_text: '口播' } }]);
    expect(said).toEqual({ text, tone: 'neutral' });
  },
);
