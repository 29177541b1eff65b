/*
 * Drives the picture's context menu as a user would: show it, run an entry, look at what the
 * desktop double recorded. Entry 0 saves and entry 1 opens. An entry's work goes on after run
 * returns, so the tests poll for its effects instead of awaiting it.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testHost } from '../bridge/testing/testHost';
import { testService } from '../cloud/testing/testService';
import { localPreviewUrl } from './assetSource';
import { registerResultChannels } from './registerResultChannels';

/** On a busy machine. */
const patience = 10_000;
/**
 * latin1 keeps \x89 a single byte; as UTF-8 it would become two, and the PNG signature would not
 * match.
 */
const png = Buffer.from('\x89PNG\r\n\x1a\n and the rest\0\0\0\0IEND', 'latin1');

async function start() {
  const developmentService = await testService((request, response) => {
    // Any other path answers 200 with a login page, an error that the status does not show.
    response.end(request.url === '/result' ? png : '<html>请先登录</html>');
  });
  const host = testHost({ developmentService });
  registerResultChannels(host);
  const { dialogsShown, menusShown } = host.desktop;
  /** Shows the menu, picks an entry and returns the last thing shown to the user. */
  const pick = async (asset: string, entry: 0 | 1, suggestedName?: string) => {
    // Both counts are taken before the call, so that menus and dialogs of earlier picks are not
    // mistaken for new ones.
    const before = dialogsShown.length;
    const menusBefore = menusShown.length;
    await host.call(channels.showMediaContextMenu, { asset, suggestedName });
    // Some failures come in place of the menu.
    menusShown[menusBefore]?.[entry]?.run();
    // Waits for a new dialog of either kind, the save dialog or the error box; the caller tells
    // them apart.
    await vi.waitFor(() => expect(dialogsShown.length).toBeGreaterThan(before), patience);
    return dialogsShown.at(-1);
  };
  return { host, pick, web: (path: string) => `https://${developmentService.name}${path}` };
}

it('saves a picture under the chosen name, replacing a confirmed existing file', async () => {
  const { host, pick, web } = await start();
  const local = join(host.userData, 'a.png');
  const target = join(host.userData, '我的.png');
  writeFileSync(local, png);
  for (const [asset, name, proposed] of [
    [localPreviewUrl(local), '海报.final.png', '海报.final.png'],
    [web('/result'), '.png', '生成图片.png'],
  ] as const) {
    // Written anew in each round, or the second could pass on the bytes that the first one saved.
    writeFileSync(target, 'older');
    // Queued before the pick, since the save dialog takes its answer from here.
    host.desktop.answers.save.push(target);
    const defaultPath = join(host.desktop.folders.path('downloads'), proposed);
    expect(await pick(asset, 0, name)).toMatchObject({ title: '保存图片到…', defaultPath });
    // The dialog is recorded before the file is written, so its contents need a wait of their own.
    await vi.waitFor(() => expect(readFileSync(target)).toEqual(png), patience);
  }
});

it('opens only what is a picture by its content and by its name', async () => {
  const { host, web } = await start();
  const enabled = async (asset: string) => {
    await host.call(channels.showMediaContextMenu, { asset });
    return host.desktop.menusShown.at(-1)?.[1]?.enabled;
  };
  const [picture, program, text] = ['a.png', 'a.png.desktop', 'b.png'].map((name) =>
    join(host.userData, name),
  );
  writeFileSync(picture ?? '', png);
  writeFileSync(program ?? '', png);
  writeFileSync(text ?? '', '#!/bin/sh');
  // Real PNG bytes, but the name ends in .desktop. The next one is the reverse: a script named
  // .png.
  expect(await enabled(localPreviewUrl(program ?? ''))).toBe(false);
  expect(await enabled(localPreviewUrl(text ?? ''))).toBe(false);
  // A web address cannot be opened, even though a picture is behind it.
  expect(await enabled(web('/result'))).toBe(false);
  expect(await enabled(localPreviewUrl(picture ?? ''))).toBe(true);
  host.desktop.menusShown.at(-1)?.[1]?.run();
  await vi.waitFor(() => expect(host.desktop.opened).toEqual([picture]), patience);
});

it('reports a failure in a message box', async () => {
  const { host, pick, web } = await start();
  const gone = join(host.userData, 'gone.png');
  writeFileSync(gone, png);
  await host.call(channels.showMediaContextMenu, { asset: localPreviewUrl(gone) });
  // The file is there when its menu is first shown, and gone when the table asks for it again.
  rmSync(gone);
  const table: [string, string][] = [
    [' ', '图片地址为空'],
    ['blob:x', '图片地址格式不受支持'],
    ['orvx-local://preview/', 'invalid local preview path'],
    [localPreviewUrl(gone), '图片文件不存在或已被移动'],
    [web('/page'), '下载内容不是所需的文件，请稍后重试'],
  ];
  // Whether the failure comes in place of the menu or after choosing to save, it must end in the
  // same kind of box.
  for (const [asset, message] of table) {
    expect(await pick(asset, 0)).toMatchObject({ kind: 'error', title: '图片操作失败', message });
  }
});
