/*
 * Takes the client through its account pages: sub-accounts, recharges and their tickets, the usage
 * ledger, and orders that a signed-out user left open. The tests share one client and one service
 * and depend on their order. Each ends signed in as `main`, where the next one begins, and the
 * last one lifts a limit that the first one set. What the page shows is checked against the
 * service's request log, the saved files and the addresses opened outside the client.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';

const photo = (name: string) => join(projectRoot, `pages/public/showcase/v6/${name}.jpg`);

let client: TestClient;
/**
 * Takes a getter, because `client` is assigned in `beforeAll`, long after this line has run.
 */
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
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
});
// If the launch fails, `client` is still undefined, and `?.` keeps a second error from covering
// the first.
afterAll(() => client?.close());

const field = (label: string) => client.page.getByLabel(label, { exact: true });
/**
 * Hidden copies of the text are passed over, and `first` avoids the strict mode error that several
 * visible matches would raise.
 */
const see = (text: string | RegExp) =>
  client.page.getByText(text).filter({ visible: true }).first().waitFor();
/**
 * Compares method and exact path, so that neither a GET of the same address nor a request further
 * below it is counted.
 */
const posted = async (path: string) =>
  (await requests(path))
    .filter((entry) => entry.method === 'POST' && entry.path === path)
    .map(({ status, body }) => ({ status, body: body as Record<string, unknown> }));

/**
 * A scan or picture taken halfway through a fade would show passing colours, so animations that
 * run once are awaited. Repeating ones are left out, since an endless one never finishes.
 * `allSettled` accepts a cancelled animation, whose promise rejects.
 */
async function inspect(name: string): Promise<void> {
  await client.page.evaluate(() =>
    Promise.allSettled(
      document
        .getAnimations()
        .filter(({ effect }) => effect?.getTiming().iterations === 1)
        .map(({ finished }) => finished),
    ),
  );
  expect(await axeViolations()).toEqual([]);
  await screenshots(name);
}

/**
 * The entry for leaving sits in a menu that opens on hover. Waiting for the password field ensures
 * that the login form is there before a caller signs in again.
 */
async function signOut(): Promise<void> {
  await button('设置菜单').hover();
  await client.page.getByText('退出', { exact: true }).click();
  await field('密码').waitFor();
}

async function switchTo(username: string): Promise<void> {
  await signOut();
  await signInAgain(client, username);
}

test('a main account creates, limits and deletes a sub-account; a sub-account can change nothing', async () => {
  await openPage('子账号管理');
  await button('创建子账号').click();
  const dialog = client.page.getByRole('dialog');
  await field('子账号名称').fill('直播间助理');
  await field('登录账号 / 手机号').fill('live04');
  await field('初始密码').fill('first-password');
  await field('批量任务').uncheck();
  // Three decimals are one more than the form accepts, so the press below must end in the message.
  await field('总额度，留空表示不限制').fill('500.125');
  await dialog.getByRole('button', { name: '创建子账号', exact: true }).click();
  await see('总额度必须是大于等于 0 的数字，最多保留 2 位小数');
  await inspect('account-create');
  await field('总额度，留空表示不限制').fill('500');
  await client.page.keyboard.press('Enter');
  await dialog.getByRole('status').getByText('子账号已创建').waitFor();
  // `toMatchObject` compares the length of an array too, so one entry proves that 500.125 was
  // never sent. The unchecked 批量任务 has no counterpart among the permissions, and the daily limit,
  // which was not filled in, goes out as `null`.
  expect((await posted('/account/subaccounts')).map(({ body }) => body)).toMatchObject([
    {
      username: 'live04',
      permissions: ['product_main', 'white_bg', 'buyer_show', 'video', 'history', 'templates'],
      daily_point_limit: null,
      total_point_limit: 500,
    },
  ]);
  await button('关闭创建子账号').click();

  const row = client.page.getByRole('row', { name: /直播间助理/ });
  await row.getByRole('button', { name: '编辑' }).click();
  await field('总额度').fill('12.5');
  await inspect('account');
  expect(await unreachableControls()).toEqual([]);
  await button('保存').click();
  await row.getByText('12.5 点').first().waitFor();
  await see('子账号总额度已更新');

  // The refusal meets the first attempt. Its alert has to appear inside the open dialog, where a
  // second press of the same button then succeeds.
  await order('httpStatus', { value: 429, match: { path: '/account/subaccounts/' } });
  await row.getByRole('button', { name: '删除' }).click();
  await button('确认删除').click();
  await client.page.getByRole('alertdialog').getByRole('alert').getByText(/频繁/).waitFor();
  await inspect('account-delete');
  await button('确认删除').click();
  await row.getByText('已删除').waitFor();
  await see('子账号已删除或停用');
  // A deleted sub-account keeps its row, marked 已删除, but can no longer be edited.
  expect(await row.getByRole('button', { name: '编辑' }).isDisabled()).toBe(true);

  await button('网页修改密码').click();
  await see('已打开账号网页，请在网页完成修改密码。');
  // The page opens outside the client, so its address is found among the calls recorded for
  // `xdg-open`.
  expect(client.user.opened().at(-1)).toMatch(/\/account\/password\/page\?scene=change_password$/);

  // Set at the service while `main` is signed in, so the limit of 1 point is in force when `sub`
  // arrives. It stays until the last test lifts it.
  await client.control('PATCH', '/accounts/sub', { singleTaskLimit: 1 });
  await switchTo('sub');
  await openPage('子账号管理');
  await see('只有主账号可以管理子账号。');
  // The rule holds on both sides: the service answers the sub-account with 403, and the page
  // disables the button.
  expect((await requests('/account/subaccounts')).at(-1)).toMatchObject({ account: 'sub', status: 403 });
  expect(await button('创建子账号').isDisabled()).toBe(true);
  await screenshots('account-sub');

  // All pictures are one task.
  await openPage('图片生成');
  // One more picture brings the whole task to 1.6 points, above the limit of 1.
  await button('增加生成张数').click();
  await see(/单个任务 1.6 点，超过单次上限 1 点/);
  await switchTo('main');
});

test('a recharge becomes a ticket that only its account sees, and an answer raises the notice', async () => {
  // Opened before the recharge, the ticket centre must still pick it up.
  await openPage('工单');
  await see('暂无工单。');
  // The balances of the top bar open their wallet.
  await button(/^视频 .* 点$/).click();
  await see('视频充值不参与推广分成');
  await button(/^图片 .* 点$/).click();
  await client.page.getByRole('button', { name: /^标准包/, pressed: true }).waitFor();
  await inspect('recharge');
  expect(await unreachableControls()).toEqual([]);
  await button(/^新客体验包/).click();
  expect(await button('当前套餐不可购买').isDisabled()).toBe(true);
  await button(/^旺季包/).click();
  await openPage('账号点数');
  // The price changes while another page is shown. Coming back, 充值 has to show ¥549 and still have
  // 旺季包 pressed, so the choice survives while the price is renewed.
  await client.control('PATCH', '/packages/image_season', { amount: '¥549' });
  await openPage('充值');
  await client.page.getByRole('button', { name: /^旺季包.*¥549/, pressed: true }).waitFor();
  await button('扫码付款').click();
  const dialog = client.page.getByRole('dialog');
  // The alternative text is there even when the picture is not. `naturalWidth` is 0 until image
  // data has loaded, so a value above it shows that the code has arrived.
  await expect
    .poll(() => dialog.getByAltText('付款二维码').evaluate((code: HTMLImageElement) => code.naturalWidth))
    .toBeGreaterThan(0);
  await button('打开付款链接').click();
  await expect.poll(() => client.user.opened()).toContain('https://service.orvanta.test/recharge/pay');
  await dialog.locator('input[type=file]').setInputFiles([photo('mug'), photo('lamp')]);
  // Escape must not discard the dialog with its two chosen screenshots: the steps below go on in
  // it.
  await client.page.keyboard.press('Escape');
  await inspect('recharge-payment');

  // The first press fails while a screenshot is being uploaded, before any ticket is sent. The
  // second gets as far as the ticket.
  await order('httpStatus', { value: 429, match: { path: '/client/recharge/proof' } });
  await button('提交付款截图').click();
  await dialog.getByRole('alert').getByText(/./).waitFor();
  // The list of tickets is read first.
  await order('replyLost', { match: { path: '/client/tickets' }, skip: 1 });
  // The service takes this ticket although the client gets no reply. The third press therefore has
  // to find it instead of posting another, and the log below holds a single recharge ticket.
  await button('提交付款截图').click();
  await dialog.getByRole('alert').getByText('服务器连接失败，请稍后重试').waitFor();
  await button('提交付款截图').click();
  await button('进入工单中心').click();
  expect((await posted('/client/tickets')).filter(({ body }) => body.type === 'recharge')).toMatchObject([
    {
      // Its reply was lost.
      status: null,
      body: { package_id: 'image_season', proof_urls: [expect.any(String), expect.any(String)] },
    },
  ]);

  await client.page.getByRole('heading', { name: /^T\d+ · 充值申请：旺季包$/ }).waitFor();
  await field('回复内容').fill('账单详情已补上。');
  await chooseFiles([photo('leaf')]);
  // The double click must add one reply. If the text stood in the list twice, the wait below would
  // fail in strict mode.
  await button('追加回复').dblclick();
  await inPage('li').getByText('账单详情已补上。').waitFor();
  await see('回复已提交。');

  await client.control('POST', '/ticket-replies', { content: '正在核对。' });
  await openPage('工单');
  await inPage('li').getByText('正在核对。').waitFor();
  await openPage('充值');
  // The answer comes in while 充值 is shown. Its notice has to lead to the ticket from yet another
  // page.
  await client.control('POST', '/ticket-replies', { content: '3600 点已到账。', status: '已入账' });
  await openPage('子账号管理');
  await button('查看回复').click();
  await inPage('li').getByText('3600 点已到账。').waitFor();
  await see('状态：已入账');
  await inspect('tickets-detail');

  await switchTo('other');
  await openPage('工单');
  await see('暂无工单。');
  // `count` does not wait. The empty list above comes first, as a sign that the page for `other`
  // has settled.
  expect(await button('我知道了').count()).toBe(0);
  // Nobody has pressed 我知道了 yet, so the notice has to be back for `main` after two changes of
  // account.
  await switchTo('main');
  await openPage('工单');
  // The list opens the ticket only while its notice is there.
  await button('返回工单列表').waitFor();
  await button('我知道了').click();
  await button('返回工单列表').click();
  await client.page.getByRole('cell', { name: '3600 点已到账。' }).waitFor();
});

test('the usage page agrees with the ledger, and a failed task becomes a ticket without the login', async () => {
  await order('taskFailed');
  await openPage('白底图');
  await chooseFiles([photo('mug'), photo('lamp')]);
  await button('开始生成').click();
  // Two photos make two orders and the scenario fails one of them: one picture is saved, and the
  // other order is left for the ticket page.
  await expect.poll(() => savedFiles(/\.jpg$/)).toHaveLength(1);

  await openPage('工单');
  await button(/点击提交工单$/)
    .first()
    .dblclick();
  await see('失败工单已提交。');
  // A list of one ticket shows that the double click was taken as a single press.
  const tickets = (await posted('/client/tickets')).filter(({ body }) => body.type === 'generation_failed');
  expect(tickets).toMatchObject([
    { status: 200, body: { related_task_id: expect.stringMatching(/^image/) } },
  ]);
  // The ticket carries the local log as well as the service's diagnosis, so this text is where a
  // token or the password could slip through.
  const content = String(tickets[0]?.body.content);
  expect(content).toContain('本地诊断日志（已脱敏）');
  expect(content).toContain('服务端任务诊断');
  // The form of the practice service's tokens.
  expect(content).not.toMatch(/[0-9a-f-]{36}\.[\w-]{22}/);
  expect(content).not.toContain(client.service.login.password);

  await field('问题描述').fill('同一张商品图连续两次失败。');
  // The scenario must not reach the user: one press still has to end in 工单已提交.
  await order('ticketTooLong');
  await button('提交工单').click();
  await client.page.getByText('工单已提交。', { exact: true }).waitFor();
  await client.page.getByRole('cell', { name: '生成失败', exact: true }).nth(2).waitFor();
  await inspect('tickets');
  expect(await unreachableControls()).toEqual([]);

  // With `times: 0` the failure lasts until the scenarios are deleted below, however often the
  // page reads the history.
  await order('httpStatus', { value: 500, match: { path: '/account/history' }, times: 0 });
  await openPage('账号点数');
  await see('消耗日志读取失败，以下是本机记录');
  // A failed read must not be reported as a refresh.
  expect(await inPage().getByText('已刷新').count()).toBe(0);
  await client.control('DELETE', '/scenarios', {});
  await inPage().getByRole('button', { name: '刷新' }).click();
  await see(/^已刷新：/);
  // The saved picture cost 1 point and the failed one nothing. Sorting makes the check independent
  // of the order of the rows.
  await expect
    .poll(async () => (await inPage('td:nth-child(5)').allTextContents()).sort())
    .toEqual(['1', '未扣点']);
  // 500 points less the 1 spent leave 499.
  await expect.poll(() => inPage('dd').allTextContents()).toEqual(['499 点', '500 点', '1 点']);
  await inspect('usage');
});

test('the next employee is told of unfinished pictures, which go to the folder that the first one has chosen', async () => {
  await client.control('PATCH', '/accounts/sub', { singleTaskLimit: null });
  await switchTo('sub');
  await openPage('白底图');
  client.user.willChoose(`${client.home}/Pictures/lin`);
  await inPage('[data-field=folder]').getByRole('button', { name: '选择' }).click();
  // The window takes no clicks while a dialog is open.
  await expect.poll(() => field('输出目录').inputValue()).toMatch(/lin$/);
  // Keeps the task unfinished, so that `sub` signs out with an order still open.
  await order('finishAfter', { value: 1000 });
  await chooseFiles([photo('mug')]);
  await button('开始生成').click();
  const warning = () => client.page.getByText('运营小林 还有 1 个任务在生成或待保存');
  // The note is kept in `localStorage`, which outlives both the sign-out and the restart below.
  const isNoted = () => client.page.evaluate(() => JSON.stringify(localStorage).includes('orvx.orders.open'));
  const sent = async () =>
    (await requests()).findLast(
      ({ kind, account, status }) => kind === 'submit' && account === 'sub' && status,
    );
  // The service must have answered the order and the client must have noted it before the
  // sign-out; otherwise the warning might have nothing to tell.
  await expect.poll(async () => (await sent()) && (await isNoted())).toBe(true);
  await signOut();
  await warning().waitFor();
  await inspect('login-open-orders');

  await client.restart();
  await warning().waitFor();
  await signInAgain(client, 'main');
  await openPage('白底图');
  // The folder belongs to the account: `main` still has its own, although `sub` chose `lin` on the
  // same computer.
  expect(await field('输出目录').inputValue()).toBe(`${client.home}/Pictures/domestic/white`);

  const { taskId } = (await client.control('GET', `/submissions/${(await sent())?.clientRequestId}`)) as {
    taskId: string;
  };
  // The task is completed while `main` is signed in, yet its picture has to end up in `lin`.
  await client.control('PATCH', `/tasks/${taskId}`, { status: 'completed' });
  await switchTo('sub');
  await expect.poll(() => savedFiles(/^lin\/.*\.jpg$/)).toHaveLength(1);
  // With the picture saved the note has to go, and with it the warning on the login page.
  await expect.poll(isNoted).toBe(false);
  await signOut();
  expect(await warning().count()).toBe(0);
  await signInAgain(client, 'main');
});
