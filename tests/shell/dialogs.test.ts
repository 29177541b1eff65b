import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { hands } from './hands';
import { launchShell, type TestShell } from './launchShell';

let shell: TestShell;
let folder: string;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), '对话 '));
  mkdirSync(join(folder, '子 夹'));
  writeFileSync(join(folder, '一.png'), '');
  writeFileSync(join(folder, '二.txt'), '');
  // A computer may have no locale set.
  shell = await launchShell({ environment: { LC_ALL: 'C' } });
});
afterAll(async () => {
  await shell.close();
  rmSync(folder, { recursive: true });
});

test('a folder, files and a place to save are chosen in the system’s dialogs', async () => {
  const folderChosen = shell.run(
    ({ desktop, window }, defaultPath) =>
      desktop.dialogs.open({ title: '选择目录', kind: 'folder', defaultPath, owner: window }),
    join(folder, '子 夹'),
  );
  hands.turnTo('选择目录');
  hands.press('Return');
  expect(await folderChosen).toEqual([join(folder, '子 夹')]);

  const filesChosen = shell.run(
    ({ desktop }, defaultPath) => {
      const filters = [{ name: '图片', extensions: ['png', 'jpg'] }];
      return desktop.dialogs.open({ title: '选择图片', kind: 'files', defaultPath, filters });
    },
    join(folder, '一.png'),
  );
  hands.turnTo('选择图片');
  hands.press('Return');
  expect(await filesChosen).toEqual([join(folder, '一.png')]);

  const placeChosen = shell.run(
    ({ desktop }, defaultPath) => {
      const filters = [{ name: '图片', extensions: ['png'] }];
      return desktop.dialogs.save({ title: '保存图片', defaultPath, filters });
    },
    join(folder, '新图'),
  );
  hands.turnTo('保存图片');
  hands.press('Return');
  expect(await placeChosen).toBe(join(folder, '新图.png'));

  const cancelled = shell.run(({ desktop }) => desktop.dialogs.save({ title: '取消保存' }));
  hands.turnTo('取消保存');
  hands.press('Escape');
  expect(await cancelled).toBeNull();
});

test('a message is answered by the number of its button; its window waits meanwhile', async () => {
  const ask = (title: string, more: { buttons?: string[]; safeButton?: number } = {}) =>
    shell.run(
      ({ desktop, window: owner }, title, more) => {
        const message = '<b>真的吗？</b>';
        return desktop.dialogs.message({ kind: 'question', title, message, detail: '细节', owner, ...more });
      },
      title,
      more,
    );
  await shell.page.evaluate(() => {
    Object.assign(globalThis, { clicks: 0 });
    addEventListener('click', () => {
      (globalThis as unknown as { clicks: number }).clicks += 1;
    });
  });
  const clicks = () => shell.page.evaluate(() => (globalThis as unknown as { clicks: number }).clicks);

  const closed = ask('关闭', { buttons: ['是', '否', '取消'] });
  hands.turnTo('关闭');
  hands.click([640, 760]);
  hands.turnTo('关闭');
  hands.press('Escape');
  expect(await closed).toBe(2);
  expect(await clicks()).toBe(0);

  for (const key of ['Escape', 'Return']) {
    const refused = ask(`配对 ${key}`, { buttons: ['拒绝', '配对'], safeButton: 0 });
    hands.turnTo(`配对 ${key}`);
    hands.press(key);
    expect(await refused).toBe(0);
  }

  const accepted = ask('接受');
  hands.turnTo('接受');
  hands.press('Return');
  expect(await accepted).toBe(0);
  hands.click([640, 760]);
  await expect.poll(clicks).toBe(1);
});
