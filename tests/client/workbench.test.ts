/*
 * Walks through the client as a person would, from the sign-in screen through the workbench to a
 * second account. One client serves all tests, and each starts where the one before stopped: the
 * first ones stand on the sign-in screen, a later one signs in, and the end of that login brings
 * the screen back for the last. Typed text and opened pages are left behind, and later tests rely
 * on them. Accessibility is examined with axe along the way.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';

let client: TestClient;
const { axeViolations, button, openPage, order, requests, unreachableControls } = drive(() => client);
beforeAll(async () => {
  client = await launchClient();
});
afterAll(() => client?.close());

const signInScreen = () => client.page.getByLabel('账号', { exact: true });

/**
 * Replaces whatever name stands in the field, such as the phone number of an earlier test, and
 * returns once the sign-in screen is gone. The password is the same for each account used here.
 */
async function signIn(username = client.service.login.username) {
  await signInScreen().fill(username);
  await client.page.getByLabel('密码', { exact: true }).fill(client.service.login.password);
  await button('登录').click();
  await signInScreen().waitFor({ state: 'detached' });
}

test('what is missing is asked for before anything is sent', async () => {
  const password = client.page.getByLabel('密码', { exact: true });
  await password.fill('');
  await button('登录').click();
  await client.page.getByRole('alert').getByText('请填写密码').waitFor();
  expect(await password.evaluate((field) => field === document.activeElement)).toBe(true);
  expect(await requests('/account/login')).toEqual([]);
});

test('a wrong password is said plainly, and the fields keep what was typed', async () => {
  await client.page.getByLabel('密码', { exact: true }).fill('wrong');
  await client.page.keyboard.press('Enter');
  await client.page.getByRole('alert').getByText('账号或密码错误').waitFor();
  // No test has typed a name yet: the field held the login's name from the start, and the failed
  // attempt must not clear it.
  expect(await signInScreen().inputValue()).toBe(client.service.login.username);
  expect(await axeViolations()).toEqual([]);
  expect(await unreachableControls()).toEqual([]);
});

test.each([
  ['注册账号', '注册', '/account/register/page?phone=13800138000'],
  ['忘记密码', '找回密码', '/account/password/page?scene=reset_password&phone=13800138000'],
])('%s opens the account page in the browser with the typed phone number', async (link, page, address) => {
  await signInScreen().fill('13800138000');
  await button(link).click();
  expect(await axeViolations()).toEqual([]);
  await button(`打开网页${page}`).click();
  await client.page.getByText(`已打开网页${page}`).waitFor();
  await expect.poll(() => client.user.opened().at(-1)).toContain(address);
  await button('返回登录').click();
});

test('the first sign-in asks for the folder of the results', async () => {
  await signIn();
  const folder = `${client.home}/Pictures`;
  await client.page.getByRole('dialog', { name: '设置默认保存路径' }).waitFor();
  expect(await axeViolations()).toEqual([]);
  // A folder that exists but takes no new files, so the choice is refused and a second one has to
  // be possible.
  client.user.willChoose('/proc');
  await button('选择保存路径').click();
  await client.page.getByRole('alert').getByText('请选择其他目录：/proc').waitFor();
  client.user.willChoose(folder);
  await button('选择保存路径').click();
  await client.page.getByRole('heading', { name: '常用功能' }).waitFor();
  expect(await client.page.evaluate(() => localStorage.getItem('orvx.default.output.root.v1'))).toBe(folder);
  // Signed in, the window measures 1440 by 900; the sign-in screen has 600 by 740, as the test of
  // the ended login shows.
  await expect.poll(() => client.page.evaluate(() => [outerWidth, outerHeight])).toEqual([1440, 900]);
});

test('the workbench and its panels can be used without eyes and without a mouse', async () => {
  expect(await unreachableControls()).toEqual([]);
  for (const open of ['工作台工具', '通知', '播放参考：服饰商拍']) {
    await button(open).click();
    await client.page.getByRole('dialog').waitFor();
    expect(await axeViolations()).toEqual([]);
    await client.page.keyboard.press('Escape');
    await client.page.getByRole('dialog').waitFor({ state: 'detached' });
    await expect
      .poll(() => button(open).evaluate((element) => element === document.activeElement))
      .toBe(true);
  }
  await button('全部功能').first().click();
  expect(await axeViolations()).toEqual([]);
  expect(await unreachableControls()).toEqual([]);
  await button('返回工作区').click();
});

test('a double click in the navigation opens one page, though the entries move after the first click', async () => {
  const navigation = client.page.getByRole('navigation', { name: '功能导航' });
  await openPage('图片生成');
  await navigation.locator('summary', { hasText: '视频创作' }).click();
  // The delay slows the double click, so the navigation can rearrange itself before the second
  // click lands, perhaps on a spot where another entry stands by then.
  await navigation.getByTitle('视频生成', { exact: true }).dblclick({ delay: 50 });
  expect(await navigation.locator('[aria-current=page]').textContent()).toBe('视频生成');
});

test('every page opens in both markets', async () => {
  for (const market of ['跨境电商', '国内电商']) {
    await button(market).click();
    const opened = await client.page.evaluate(async () => {
      const pages: string[] = [];
      const shown = () => document.querySelector('main > :not([hidden])');
      // The list is fixed when it is taken, so entries that move meanwhile do not disturb the
      // loop. click() also reaches buttons inside folded groups.
      for (const entry of document.querySelectorAll<HTMLElement>('nav[aria-label="功能导航"] button')) {
        const before = shown();
        entry.click();
        // Gives way at least once, so that the click can take effect, then waits until the visible
        // page has a heading.
        do await new Promise((next) => setTimeout(next));
        while (!shown()?.querySelector('h1'));
        // An entry that leaves the same page standing is not counted.
        if (shown() !== before) pages.push(entry.textContent);
      }
      return pages;
    });
    expect(opened.length).toBeGreaterThan(25);
  }
  // Each page is still there, so all of them can be examined at once.
  const unveiled = await client.page.addStyleTag({
    content: 'main > [hidden] { display: block !important }',
  });
  // Only here do the copies of both markets, with the same names, stand on one page.
  const found = await axeViolations();
  expect(found.filter((obstacle) => !obstacle.startsWith('landmark-unique'))).toEqual([]);
  // Otherwise all the pages would stay visible for the tests that follow.
  await unveiled.evaluate((style) => (style as HTMLStyleElement).remove());
});

test('a page that this client lacks leads on to one that is', async () => {
  await openPage('动作迁移');
  await client.page.getByRole('heading', { name: '动作迁移' }).waitFor();
  await client.page.getByRole('main').getByRole('button', { name: '数字人口播' }).press('Enter');
  await client.page.getByLabel('文案内容').waitFor();
  // The button has gone with its page; the new one's heading has the focus.
  await expect.poll(() => client.page.evaluate(() => document.activeElement?.textContent)).toBe('数字人口播');
  // Tab goes on from the focused heading, so the next stop must lie inside main and not back at
  // the top of the document.
  await client.page.keyboard.press('Tab');
  expect(await client.page.evaluate(() => document.activeElement?.closest('main') !== null)).toBe(true);
});

test('a page keeps its input while another is shown', async () => {
  await button('国内电商').click();
  await button('工作台工具').click();
  // The last test needs this text too: it expects that another account does not find it.
  await client.page.getByLabel('命令输入').fill('写小红书笔记');
  await client.page.keyboard.press('Escape');
  await button('图片生成').first().click();
  await client.page.getByRole('heading', { name: '图片生成', exact: true }).waitFor();
  await button('国内电商').click();
  await button('工作台工具').click();
  expect(await client.page.getByLabel('命令输入').inputValue()).toBe('写小红书笔记');
  await client.page.keyboard.press('Escape');
});

test('a hundred changes of the balance at once are read with two requests', async () => {
  const before = (await requests('/account/quota')).length;
  await client.control('PATCH', '/accounts/main', { image: 12.5 });
  await client.page.evaluate(() => {
    // All hundred events fire in one go. The first starts a request and the others share a second
    // one, which is needed because the balance may have changed after the first was answered.
    for (let count = 0; count < 100; count += 1) dispatchEvent(new Event('orvx-account-quota-changed'));
  });
  await button('图片 12.5 点').waitFor();
  await button('刷新').waitFor();
  expect((await requests('/account/quota')).length - before).toBe(2);
});

test('a login that ended leads back to the sign-in screen, which says why', async () => {
  // The answer is tied to the request for the balance, so the refresh below is what ends the
  // login.
  await order('deviceReplaced', {
    match: { path: '/account/quota' },
  });
  await button('刷新').click();
  await client.page.getByRole('alert').getByText('账号已在其他设备登录，本设备已下线').waitFor();
  await expect.poll(() => client.page.evaluate(() => [outerWidth, outerHeight])).toEqual([600, 740]);
});

test('another account starts clean', async () => {
  await signIn('other');
  await client.page.getByText('知夏家居').waitFor();
  await button('图片 500 点').waitFor();
  // Earlier tests left many pages hidden in main; a count of 0 shows that they went with the
  // former account.
  expect(await client.page.locator('main > [hidden]').count()).toBe(0);
  await button('工作台工具').click();
  expect(await client.page.getByLabel('命令输入').inputValue()).toBe('');
});
