/*
 * Creates sample pictures, speech and video tasks, poses and conversations through the client's
 * own routes. Pictures and voices are submitted and then set to their final status by a control
 * call. Each function waits for one item before it starts the next, so the work is created in the
 * order listed.
 */
import { randomUUID } from 'node:crypto';
import type { PlainClient } from '../testing/plainClient';
import { post, samplePhoto, upload } from './sampleCalls';

/**
 * A fresh id for each order keeps it from being taken for a repeat of an earlier one, which would
 * return the old task.
 */
const newRequestId = () => `sample-${randomUUID()}`;

/**
 * Sets a task's status directly, without polling. An undefined `status` also falls back to
 * `completed`, which `addPictureTasks` relies on.
 */
const finish = (client: PlainClient, taskId: string, status = 'completed') =>
  client.control('PATCH', `/tasks/${taskId}`, { status });

/**
 * Fields left out have defaults: mode `domestic`, type `multi_image`, status `completed`. The
 * headphones are thus the one order that ends as failed, and the white mug the one sent by the
 * subaccount.
 */
const pictureTasks = [
  { prompt: '燕麦色针织衫，暖灰背景', ratio: '3:4', count: 2, mode: 'cross' },
  { prompt: '蘑菇台灯，北美风格卧室', ratio: '1:1', count: 1, mode: 'cross' },
  { prompt: '陶瓷马克杯白底图', ratio: '1:1', count: 1, type: 'white_bg', bySubaccount: true },
  { prompt: '头戴式耳机，桌面场景', ratio: '1:1', count: 1, status: 'failed' },
  { prompt: '随行杯，夏日海岸', ratio: '3:4', count: 3 },
  { prompt: '修护面霜白底图', ratio: '1:1', count: 1, type: 'white_bg' },
  { prompt: '护肤精华，清晨窗光', ratio: '3:4', count: 4 },
];

export async function addPictureTasks(main: PlainClient, sub: PlainClient): Promise<void> {
  for (const { prompt, ratio, count, mode, type = 'multi_image', status, bySubaccount } of pictureTasks) {
    const { task_id } = await post(bySubaccount ? sub : main, '/client/generation/submit', {
      client_request_id: newRequestId(),
      model: 'image_nanoBanana2',
      business_mode: mode ?? 'domestic',
      workspace: type,
      task_type: type,
      prompt,
      aspect_ratio: ratio,
      output_count: count,
    });
    // The main client finishes every task, also the one that the subaccount submitted.
    await finish(main, task_id, status);
  }
}

export async function addVoices(main: PlainClient): Promise<void> {
  const script_text = '今天认真介绍一下这件燕麦色针织衫，软糯不扎，单穿叠穿都好看。';
  // Uploaded before the orders are written down, since the last of them needs the address for its
  // avatar.
  const { url } = await upload(main, 'talk', 'image');
  // Each entry pairs the end of a path with a body: two speech tasks, then a video task that uses
  // the same script as the second.
  const orders = [
    ['tts/tasks', { voice_id: 'warm_male', script_text: '今晚八点直播间上新，前一百名下单送同款收纳袋。' }],
    ['tts/tasks', { voice_id: 'sweet_female', script_text }],
    [
      'tasks',
      {
        voice_id: 'sweet_female',
        script_text,
        avatar_image_url: url,
        aspect_ratio: '9:16',
        authorization_confirmed: true,
      },
    ],
  ] as const;
  for (const [path, order] of orders) {
    const body = { ...order, client_request_id: newRequestId() };
    // The inner call has to return first, because its `task_id` is what gets finished.
    await finish(main, (await post(main, `/client/digital-human/${path}`, body)).task_id);
  }
}

export async function addOwnPoses(main: PlainClient): Promise<void> {
  const contract = { 'x-pose-mannequin-contract': '2' };
  for (const figure of ['lean', 'holding-bag']) {
    // Sent without `post` because the body is the raw JPEG; kind and file name travel in the query
    // instead.
    const uploaded = await main.send(`/client/pose/assets?kind=reference&filename=${figure}.jpg`, {
      method: 'POST',
      headers: { authorization: main.authorization(), 'content-type': 'image/jpeg' },
      body: await samplePhoto(`poses/model-${figure}`),
    });
    const { assetId } = (await uploaded.json()) as { assetId: string };
    // Both steps need the contract header and a new request id, so they are added here.
    const mannequin = (step: string, body: object) =>
      post(main, `/client/pose/mannequin/${step}`, { ...body, clientRequestId: randomUUID() }, contract);
    // The steps build on each other: the asset id leads to a preparation, which is read once
    // before it is confirmed by its id.
    const { preparationId } = await mannequin('prepare', { referenceAssetId: assetId });
    await main.get(`/client/pose/mannequin/preparations/${preparationId}`);
    await mannequin('confirm', { preparationId });
  }
}

/**
 * Starts one conversation per message, the second with an uploaded product photo as its reference.
 */
export async function addConversations(main: PlainClient): Promise<void> {
  const { asset_id, url } = await upload(main, 'w-tumbler', 'image');
  const photo = { asset_id, url, name: '随行杯.jpg', kind: 'image', role: 'product' };
  const messages = [
    { text: '帮我规划一套精华液的主图', references: [] },
    { text: '给这只随行杯出 4 张夏日海报', references: [photo] },
  ];
  // On a slow service the pictures would hold up the start for five seconds.
  await main.control('POST', '/scenarios', {
    name: 'finishAfter',
    value: 1,
    times: messages.length,
    match: { path: '/client/agent/conversations/' },
  });
  // The message is sent without `post` because its answer is a stream, so a refusal has to be
  // checked here.
  const talk = async (message: object) => {
    const { id } = await post(main, '/client/agent/conversations', { title: '新的创作', context: {} });
    const stream = await main.send(`/client/agent/conversations/${id}/messages`, {
      method: 'POST',
      headers: { authorization: main.authorization(), 'content-type': 'application/json' },
      body: JSON.stringify({ ...message, client_request_id: newRequestId(), context: {} }),
    });
    if (!stream.ok) throw new Error(`Sample message refused: ${await stream.text()}`);
    // Reading to the end waits until the answer is complete, so the next conversation does not
    // start while this one is still being written.
    await stream.text();
  };
  for (const message of messages) await talk(message);
}
