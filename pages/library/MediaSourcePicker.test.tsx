// @vitest-environment happy-dom
import { act, type ReactElement } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LocalAssetFilter } from '../../contracts/bridge/assetChannels';
import { isAccepted } from '../../contracts/values/isAccepted';
import { ImageSourcePicker, MediaSourcePicker } from './MediaSourcePicker';

const asset = (id: string, mimeType = 'image/png') => ({
  id,
  name: id,
  mimeType,
  kind: mimeType.split('/')[0],
  lastModified: 7,
});
const library = [asset('杯子'), asset('动图', 'image/gif'), asset('灯'), asset('短片', 'video/mp4')];
const readLocalAssetFile = vi.fn();

let root: Root;
beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('orvanta', {
    async listLocalAssets({ kind, accept = `${kind}/*` }: LocalAssetFilter) {
      const items = library.filter(({ name, mimeType: type }) => isAccepted({ name, type }, accept));
      return { ok: true, items, total: items.length, root: '' };
    },
    readLocalAssetFile,
  });
  readLocalAssetFile.mockImplementation(async (id: string) => {
    const { mimeType } = library.find((item) => item.id === id) ?? {};
    return { ok: true, id, name: id, mimeType, bytes: new Uint8Array([1]) };
  });
  root = createRoot(document.createElement('div'));
});
afterEach(() => act(() => root.unmount()));

async function press(...names: string[]): Promise<void> {
  for (const name of names) {
    const buttons = [...document.querySelectorAll('button')];
    const button = buttons.find((one) =>
      (one.getAttribute('aria-label') ?? one.textContent).startsWith(name),
    );
    await act(async () => button?.click());
  }
}
async function openLibrary(picker: ReactElement): Promise<void> {
  await act(async () => root.render(picker));
  await press('从本地资产库选择');
}
const alert = () => document.querySelector('[role=alert]')?.textContent;

const handlers = () => ({ onFiles: vi.fn(), onComputer: vi.fn(), onClose: vi.fn() });
const types = ['image/png'];

test('several pictures come together, in the order of their choice, or none of them', async () => {
  const on = handlers();
  await openLibrary(<ImageSourcePicker acceptedTypes={types} maxSelections={2} {...on} />);
  await press('选择 灯', '选择 动图', '确认选择');
  expect([alert(), on.onFiles.mock.calls]).toEqual(['「动图」图片格式不受支持', []]);

  await press('选择 动图', '选择 杯子', '确认选择');
  const files: File[] = on.onFiles.mock.calls[0]?.[0];
  expect(files.map(({ name, lastModified }) => [name, lastModified])).toEqual([
    ['灯', 7],
    ['杯子', 7],
  ]);
  expect(on.onClose).toHaveBeenCalledTimes(1);
});

test('a press takes one picture; what can not be read leaves the picker open', async () => {
  const on = handlers();
  readLocalAssetFile.mockResolvedValueOnce({ ok: false, bytes: [], error: '资产不存在' } as never);
  await openLibrary(<ImageSourcePicker acceptedTypes={types} {...on} />);
  await press('选择 灯');
  expect([alert(), on.onFiles.mock.calls.length]).toEqual(['读取「灯」失败：资产不存在', 0]);
  await press('选择 灯');
  expect(on.onFiles.mock.calls[0]?.[0].map(({ name }: File) => name)).toEqual(['灯']);
});

test('a picker that was closed hands over nothing more', async () => {
  const on = handlers();
  let answer = (_: unknown) => {};
  readLocalAssetFile.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  await openLibrary(<ImageSourcePicker acceptedTypes={types} maxSelections={9} {...on} />);
  await press('选择 灯', '确认选择');
  await act(async () => root.render(null));
  await act(async () => answer({ ok: true, name: '灯', mimeType: 'image/png', bytes: new Uint8Array([1]) }));
  expect(on.onFiles).not.toHaveBeenCalled();
});

test('other pages take what they accept, read or as entries of the library', async () => {
  const on = handlers();
  const onAssets = vi.fn();
  await openLibrary(<MediaSourcePicker accept="video/*" onAssets={onAssets} {...on} />);
  await press('选择 杯子', '选择 短片');
  expect(onAssets.mock.calls.map(([[item]]) => item.id)).toEqual(['短片']);
  expect(readLocalAssetFile).not.toHaveBeenCalledWith('短片');
});
