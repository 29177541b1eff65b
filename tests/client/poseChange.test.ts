/*
 * Takes the pose page through its modes: one photo, a folder, own poses, text and smart. Between
 * order and result it loses replies, kills the client or refuses the charge. Then it compares the
 * saved files and the paid requests with the number of pictures wanted. One client serves all
 * tests, so `beforeEach` clears the simulated faults and notes the counts so far, and `newFiles`
 * and `newRequests` give what was added since. Each test has to leave the page in a state from
 * which the next can start.
 */
import './ownDisplay';
import { copyFileSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions, submissionsUnderWay } from './submissions';

let client: TestClient;
const {
  axeViolations,
  button,
  chooseFiles,
  inPage,
  openPage,
  order,
  requests,
  savedFiles,
  screenshots,
  unreachableControls,
} = drive(() => client);
const text = (words: string | RegExp) => client.page.getByText(words).first();
const radio = (name: string) => client.page.getByRole('radio', { name, exact: true });
const photo = (figure: string) => join(client.root, `${figure}.jpg`);
/**
 * Used both to aim a simulated fault at this address and to look up the requests made to it.
 */
const GENERATE = { path: '/client/pose/generate' };
const CONFIRM = { path: '/client/pose/mannequin/confirm' };

async function open(): Promise<void> {
  await openPage('模特换姿');
  // The page counts as open only when its modes are there, so callers can use them at once.
  await radio('智能换姿').waitFor();
}

/** `atHome` runs before the page is opened. */
async function killAndReopen({
  prepare = async () => {},
  atHome = async () => {},
}: Partial<Record<'prepare' | 'atHome', () => Promise<unknown>>> = {}): Promise<void> {
  // The order matters: old faults are removed first, so that `prepare` can set new ones that hold
  // from the first request after the start. `atHome` runs after the login, when only the recovery
  // in the background can be at work.
  await client.kill();
  await client.control('DELETE', '/scenarios', {});
  await prepare();
  await client.start();
  await signInAgain(client);
  await atHome();
  await open();
}

async function choosePoses(...titles: string[]): Promise<void> {
  await button(/^打开姿势库/).click();
  for (const title of titles) await button(`${title}，选择姿势`).click();
  await button('确认选择').click();
}

beforeAll(async () => {
  client = await launchClient();
  // Made only after the launch, because they are stored in the client's own folder.
  for (const figure of ['stand', 'sit', 'lean']) {
    await sharp(join(projectRoot, `service/pictures/poses/model-${figure}.webp`))
      .resize(600)
      .toFile(photo(figure));
  }
  await signIn(client);
  await open();
});
afterAll(() => client?.close());

/** Files and requests of earlier tests, which shared the client. */
let before = { files: 0, requests: 0 };
const allPaid = () => submissions(client, 'customerAssetId');
const newFiles = () => savedFiles(/\.jpg$/).length - before.files;
const newRequests = async () => (await allPaid()).slice(before.requests);
beforeEach(async () => {
  // Needed because a fault with `times: 0` would otherwise go on into the next test.
  await client.control('DELETE', '/scenarios', {});
  before = { files: savedFiles(/\.jpg$/).length, requests: (await allPaid()).length };
});

test('the pose library wraps the focus, and its poses are one tab stop', async () => {
  const { keyboard } = client.page;
  // Gives the label of the focused element, or its text if it has no label, so that each step can
  // be compared with a plain string.
  const focused = () =>
    client.page.evaluate(() => {
      const { activeElement: element } = document;
      return element?.getAttribute('aria-label') ?? element?.textContent ?? '';
    });
  await button(/^打开姿势库/).click();
  await button('侧身迈步，选择姿势').waitFor();
  // One step back and one forward show both ends of the circle: the focus stays in the library and
  // does not get out to the page behind it.
  await keyboard.press('Shift+Tab');
  expect(await focused()).toBe('关闭姿势库');
  await keyboard.press('Tab');
  expect(await focused()).toMatch(/^精选/);
  // Stops after eight presses, so the test fails at the checks below instead of looping forever if
  // no pose can be reached.
  for (let presses = 0; presses < 8 && !(await focused()).endsWith('，选择姿势'); presses += 1)
    await keyboard.press('Tab');
  const first = await focused();
  // Down, right, left and up lead back to the first pose, and Enter on the way selects one. The
  // check below therefore expects the same focus and one selection.
  for (const key of ['ArrowDown', 'ArrowRight', 'Enter', 'ArrowLeft', 'ArrowUp']) await keyboard.press(key);
  expect([await focused(), await button(/第 1 个已选姿势$/).count()]).toEqual([first, 1]);
  // A single Tab leaves all the poses at once; only the arrows move between them.
  await keyboard.press('Tab');
  expect(await focused()).toBe('上传自定义姿势');
  await button('取消').click();
});

test('a photo and two poses give two files once, despite a lost reply and a kill', async () => {
  await screenshots('empty');
  await chooseFiles([photo('stand')]);
  await button(/^打开姿势库/).click();
  await button('侧身迈步，选择姿势').click();
  await button('双手叉腰，选择姿势').click();
  await screenshots('library');
  expect(await axeViolations()).toEqual([]);
  await button('确认选择').click();

  // The service takes the order but its reply is lost, and the lookup by request fails as well.
  // The client therefore can't tell whether it has paid, and must say so instead of sending again.
  await order('replyLost', { match: GENERATE });
  await order('httpStatus', { match: { path: '/client/pose/tasks/by-request' }, value: 503, times: 0 });
  // Keeps both tasks unfinished past the kill, so the restarted client finds them still running.
  await order('finishAfter', { value: 1_000, times: 2 });
  await button('立即生成').click();
  await text('正在恢复连接').waitFor();
  await text('原任务正在处理或待人工核查，请勿重复生成').waitFor();
  await screenshots('running');
  await killAndReopen();
  await expect.poll(() => inPage('article').filter({ hasText: '生成中' }).count()).toBe(2);
  for (const { clientRequestId } of await requests(GENERATE.path)) {
    // The service knows the task by the id that the client gave its request; through it, each task
    // is completed by hand now that the client is back.
    const { taskId } = (await client.control('GET', `/submissions/${clientRequestId}`)) as { taskId: string };
    await client.control('PATCH', `/tasks/${taskId}`, { status: 'completed' });
  }
  // Each of the two cards reports its own single picture, which makes two files.
  await expect.poll(() => client.page.getByText('已自动保存 1 张图片').count()).toBe(2);
  // The photo brings its poses back.
  await chooseFiles([photo('stand')]);
  await choosePoses('方台侧坐');
  await screenshots('results');
  expect(await axeViolations()).toEqual([]);
  expect(await unreachableControls()).toEqual([]);
  await button('查看该姿势结果').first().click();
  await client.page.getByAltText('换姿结果大图').waitFor();
  await screenshots('preview');
  await client.page.keyboard.press('Escape');

  // Without an answer, a saved result is shown from its file.
  await killAndReopen({
    // The service can't be asked about results from the first request on, so what the page shows
    // has to come from the disk.
    prepare: () => order('httpStatus', { match: { path: '/client/generation' }, value: 503, times: 0 }),
  });
  const files = client.page.getByAltText(/^姿势 [12]结果$/);
  // A width above 0 proves that the saved files are really displayed, not just that their elements
  // exist.
  await expect
    .poll(() => files.evaluateAll((all) => all.map((file) => (file as HTMLImageElement).naturalWidth > 0)))
    .toEqual([true, true]);
  expect(await inPage('article').filter({ hasText: '已完成' }).count()).toBe(2);
  await screenshots('offline');
  await client.control('DELETE', '/scenarios', {});
  // With answers back, the picture goes by another name than the one shown from its file, which
  // tells the two sources apart.
  await client.page.getByAltText('姿势 2 的结果').waitFor();
  expect(newFiles()).toBe(2);
  // Two requests in all, after a lost reply and two kills.
  expect(await newRequests()).toEqual([PAID_ONCE, PAID_ONCE]);
});

test('a folder of 3 photos and 2 poses is stopped half-way and resumed', async () => {
  const folder = (name: string, ...figures: string[]) => {
    mkdirSync(join(client.root, name));
    for (const figure of figures) copyFileSync(photo(figure), join(client.root, name, `${figure}.jpg`));
    return join(client.root, name);
  };
  // `其他` holds a photo that is also in `春装`, but one instead of three, so the check by number has
  // to refuse it.
  const [spring, other] = [folder('春装', 'stand', 'sit', 'lean'), folder('其他', 'stand')];
  await radio('文件夹批量').click();
  await chooseFiles([spring]);
  await choosePoses('侧身迈步', '抬手抚发');
  await client.page.getByLabel('现有图片模型').selectOption('image_nanoBanana2');
  await text('3 张模特图 × 2 个姿势 = 6 个独立任务，最多 5 个并发').waitFor();
  // The replies are held back, so the first five requests stay open and the limit can be seen.
  await order('replyLate', { match: GENERATE, value: 120, times: 0 });
  await button('立即生成').click();
  await expect.poll(() => submissionsUnderWay(client)).toBe(5);
  // The sixth was never sent, so exactly five files may arrive, and they must do so before the
  // page is opened.
  await killAndReopen({ atHome: () => expect.poll(newFiles).toBe(5) });

  await text('请选择上次使用的文件夹以继续未提交的任务').waitFor();
  await chooseFiles([other]);
  await text('请重新选择原文件夹，照片数量不一致').waitFor();
  await button('新建批次').waitFor();
  await chooseFiles([spring]);
  // Of 3 × 2 = 6 pictures five are there, so this press orders only the last one.
  await button('立即生成').click();
  await text('文件夹任务已提交。').waitFor();
  await expect.poll(newFiles).toBe(6);
  // A single folder for all files shows that the resumed task went on in the old place and did not
  // open a new one.
  expect(new Set(savedFiles(/\.jpg$/).map(dirname)).size).toBe(1);
  expect(await newRequests()).toEqual(Array(6).fill(PAID_ONCE));
  await screenshots('folder');
  expect(await axeViolations()).toEqual([]);
  // Ends the batch and returns to the single photo, which is where the next test begins.
  await button('新建批次').click();
  await button('确认新建').click();
  await radio('单张模特图').click();
});

test('an own photo becomes a mannequin, paid once despite a lost reply; 402 is explained', async () => {
  const upload = (figure: string) =>
    client.page.getByRole('dialog').locator('input[type=file]').setInputFiles(photo(figure));
  await button(/^打开姿势库/).click();
  await button('上传自定义姿势').click();
  // The conversion is paid for although its reply is lost; the pose must still become ready
  // without a second charge.
  await order('replyLost', { match: CONFIRM });
  await upload('sit');
  await text('第 1 张正在恢复连接').waitFor();
  await button(/^sit\.jpg，第 \d 个已选姿势$/).waitFor();

  // This time the charge itself is refused. The photo is kept, and the conversion is confirmed
  // again further down.
  await order('pointsRefused', { match: CONFIRM });
  await upload('lean');
  await text('第 1 张处理失败：余额不足，姿势原图已保存；充值后可继续处理。').waitFor();
  await text('可确认入库').waitFor();
  await screenshots('own-poses');
  expect(await axeViolations()).toEqual([]);
  await button('确认选择').click();
  await inPage('img[src^="blob:"]').waitFor();
  await button(/^确认转换/).click();
  await text('姿势已经就绪').waitFor();
  const confirmations = (await client.control('GET', '/pose/confirmations/main')) as { charged: number }[];
  // Two charges of 0.3, one for each photo; the refused attempt has none.
  expect(confirmations.map(({ charged }) => charged)).toEqual([0.3, 0.3]);
  // Three requests for two poses: one for `sit`, whose lost reply was recovered without asking
  // again, and two for `lean`, the refused one and its repeat.
  expect((await requests(CONFIRM.path)).filter(({ method }) => method === 'POST')).toHaveLength(3);
});

test('text and smart mode save their results', async () => {
  await order('finishAfter', { value: 1, times: 0 });
  await chooseFiles([photo('stand')]);
  await radio('文字换姿').click();
  await button('词库').click();
  await button('自然坐姿').click();
  await button('立即生成').click();
  await inPage('textarea').press('End');
  // Typed key by key while the task runs, so progress that redraws the form would show if it
  // swallowed or replaced what is being written.
  await inPage('textarea').pressSequentially('，微笑', { delay: 100 });
  expect(await inPage('textarea').inputValue()).toBe('自然坐姿，微笑');
  await client.page.getByAltText('换姿结果 1').waitFor();
  await expect.poll(newFiles).toBe(1);
  // The form stays disabled for a second after the press.
  await radio('智能换姿').click({ trial: true });
  await screenshots('text');
  expect(await axeViolations()).toEqual([]);

  await radio('智能换姿').click();
  await radio('我的上传').click();
  await radio('系统模板').click();
  await client.page.getByLabel('成品张数').selectOption('2');
  await button('立即生成').click();
  // One file from the text mode and two from the smart mode.
  await expect.poll(newFiles).toBe(3);
  await screenshots('smart');
  expect(await newRequests()).toEqual(Array(3).fill(PAID_ONCE));
});

test('after a reload the guarded channels refuse until the login is bound again', async () => {
  // Gives a string in both cases: the second to fourth bytes of the picture, which read PNG in
  // every PNG file, or the message of the error. The checks can then compare either outcome in the
  // same way.
  const download = () =>
    client.page.evaluate(() =>
      orvanta.poseDownloadMannequin({ source: 'template', templateId: 'pose_t0001' }).then(
        (bytes) => String.fromCharCode(...bytes.subarray(1, 4)),
        (error) => error.message,
      ),
    );
  await order('accessExpired');
  expect(await download()).toBe('POSE_MANNEQUIN_ACCESS_INVALID');
  await client.page.reload();
  // The reload has dropped the page's bond with the login, so the refusal now has another reason
  // than the expired access above.
  expect(await download()).toBe('SESSION_STALE');
  await signInAgain(client);
  // Polled because the channel may open only a moment after the login is done.
  await expect.poll(download).toBe('PNG');
  expect((await requests('/kivo/')).flatMap(({ leaks }) => leaks)).toEqual([]);
});
