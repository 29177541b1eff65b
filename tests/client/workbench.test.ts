import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchClient, type TestClient } from './launchClient';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

let client: TestClient;
beforeAll(async () => {
  client = await launchClient();
  client.page.setDefaultTimeout(10_000);
});
afterAll(() => client?.close());

const button = (name: string | RegExp) => client.page.getByRole('button', { name, exact: true });
const signInScreen = () => client.page.getByLabel('账号', { exact: true });

async function signIn(username = client.service.login.username) {
  await signInScreen().fill(username);
  await client.page.getByLabel('密码', { exact: true }).fill(client.service.login.password);
  await button('登录').click();
  await signInScreen().waitFor({ state: 'detached' });
}

/** What a screen keeps from people who can't see it or use no mouse. */
async function obstacles(): Promise<string[]> {
  await client.page.evaluate(axe);
  const { violations } = await client.page.evaluate(() =>
    (globalThis as unknown as { axe: typeof import('axe-core') }).axe.run(),
  );
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}

/** Controls in sight that the Tab key never comes to. */
async function outOfReach(): Promise<string[]> {
  await client.page.evaluate(() => {
    (document.activeElement as HTMLElement | null)?.blur();
    const reached = new Set<EventTarget | null>();
    document.addEventListener('focusin', ({ target }) => reached.add(target));
    Object.assign(globalThis, { reached });
  });
  const controls = 'button, input, select, textarea, summary, a[href], [tabindex="0"]';
  const count = await client.page.locator(controls).count();
  for (let press = 0; press < count + 20; press += 1) await client.page.keyboard.press('Tab');
  return client.page.evaluate((selector) => {
    const { reached } = globalThis as unknown as { reached: Set<EventTarget> };
    return [...document.querySelectorAll<HTMLElement>(selector)]
      .filter((control) => control.checkVisibility() && !control.closest('[aria-hidden="true"]'))
      .filter((control) => control.tabIndex >= 0 && !reached.has(control))
      .map((control) => control.outerHTML.slice(0, 120));
  }, controls);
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
  expect(await signInScreen().inputValue()).toBe(client.service.login.username);
  expect(await obstacles()).toEqual([]);
  expect(await outOfReach()).toEqual([]);
});

test('the first sign-in asks for the folder of the results', async () => {
  await signIn();
  const folder = `${client.home}/Pictures`;
  client.user.willChoose(folder);
  await client.page.getByRole('dialog', { name: '设置默认保存路径' }).waitFor();
  expect(await obstacles()).toEqual([]);
  await button('选择保存路径').click();
  await client.page.getByRole('heading', { name: '常用功能' }).waitFor();
  expect(await client.page.evaluate(() => localStorage.getItem('orvx.default.output.root.v1'))).toBe(folder);
  await expect.poll(() => client.page.evaluate(() => [outerWidth, outerHeight])).toEqual([1440, 900]);
});

test('the workbench and its panels can be used without eyes and without a mouse', async () => {
  expect(await outOfReach()).toEqual([]);
  for (const open of ['工作台工具', '通知', '播放参考：服饰商拍']) {
    await button(open).click();
    await client.page.getByRole('dialog').waitFor();
    expect(await obstacles()).toEqual([]);
    await client.page.keyboard.press('Escape');
    await client.page.getByRole('dialog').waitFor({ state: 'detached' });
    expect(await button(open).evaluate((element) => element === document.activeElement)).toBe(true);
  }
  await button('全部功能').first().click();
  expect(await obstacles()).toEqual([]);
  expect(await outOfReach()).toEqual([]);
  await button('返回工作区').click();
});

test('every page opens in both markets', async () => {
  for (const market of ['跨境电商', '国内电商']) {
    await button(market).click();
    const opened = await client.page.evaluate(async () => {
      const pages: string[] = [];
      const shown = () => document.querySelector('main > :not([hidden])');
      for (const entry of document.querySelectorAll<HTMLElement>('nav[aria-label="功能导航"] button')) {
        const before = shown();
        entry.click();
        do await new Promise((next) => setTimeout(next));
        while (!shown()?.querySelector('h1'));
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
  const found = await obstacles();
  expect(found.filter((obstacle) => !obstacle.startsWith('landmark-unique'))).toEqual([]);
  await unveiled.evaluate((style) => (style as HTMLStyleElement).remove());
});

test('a page that is not built yet leads on to one that is', async () => {
  await button('充值中心').click();
  await client.page.getByRole('heading', { name: '充值中心' }).waitFor();
  await client.page.getByRole('main').getByRole('button', { name: '图片生成' }).press('Enter');
  await client.page.getByRole('textbox', { name: '生成提示词' }).waitFor();
  // The button has gone with its page; the Tab key goes on in the new one.
  await client.page.keyboard.press('Tab');
  expect(await client.page.evaluate(() => document.activeElement?.closest('main') !== null)).toBe(true);
});

test('a page keeps its input while another is shown', async () => {
  await button('国内电商').click();
  await button('工作台工具').click();
  await client.page.getByLabel('命令输入').fill('写小红书笔记');
  await client.page.keyboard.press('Escape');
  await button('图片生成').first().click();
  await client.page.getByRole('heading', { name: '图片生成', exact: true }).waitFor();
  await button('国内电商').click();
  await button('工作台工具').click();
  expect(await client.page.getByLabel('命令输入').inputValue()).toBe('写小红书笔记');
  await client.page.keyboard.press('Escape');
});

interface Entry {
  n: number;
  path: string;
  time: string;
}

async function requests(path: string): Promise<Entry[]> {
  const { entries } = (await client.control('GET', '/log')) as { entries: Entry[] };
  return entries.filter((entry) => entry.path.startsWith(path));
}

test('a hundred changes of the balance at once are read with two requests', async () => {
  const before = (await requests('/account/quota')).length;
  await client.control('PATCH', '/accounts/main', { image: 12.5 });
  await client.page.evaluate(() => {
    for (let count = 0; count < 100; count += 1) dispatchEvent(new Event('orvx-account-quota-changed'));
  });
  await button('图片 12.5 点').waitFor();
  await button('刷新').waitFor();
  expect((await requests('/account/quota')).length - before).toBe(2);
});

test('a login that ended leads back to the sign-in screen, which says why', async () => {
  await client.control('POST', '/scenarios', {
    name: 'deviceReplaced',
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
  expect(await client.page.locator('main > [hidden]').count()).toBe(0);
  await button('工作台工具').click();
  expect(await client.page.getByLabel('命令输入').inputValue()).toBe('');
});
