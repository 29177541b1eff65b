// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { rememberDefaultOutputRoot, rememberedOutputDir, rememberOutputDir } from '../api/outputFolders';
import { beginAccountScope } from '../base/accountScope';
import { OutputDirectoryField, useToolOutputDir } from './OutputDirectoryField';

const host = { getDefaultOutputRoot: vi.fn(), selectDirectory: vi.fn() };
const changed = vi.fn();
let root: Root;
let place: HTMLElement;

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('orvanta', host);
  vi.resetAllMocks();
  host.getDefaultOutputRoot.mockResolvedValue('D:\\Orvanta');
  localStorage.clear();
  beginAccountScope({ actor_user_id: 1 });
  place = document.createElement('div');
  root = createRoot(place);
});
afterEach(() => act(() => root.unmount()));

function OtherWay({ page }: { page: string }) {
  return useToolOutputDir(page, 'domestic')[0];
}
const show = (page: string) =>
  act(async () =>
    root.render(
      <>
        <OutputDirectoryField page={page} businessMode="domestic" onValueChange={changed} />
        <OtherWay page={page} />
      </>,
    ),
  );
const shown = () => place.querySelector('input')?.value;
const choose = () => act(async () => place.querySelector('button')?.click());

test('without a choice it is the page folder under the root of the host, which is not remembered', async () => {
  await show('white');
  expect(shown()).toBe('D:\\Orvanta\\domestic\\white');
  expect(changed).toHaveBeenLastCalledWith('D:\\Orvanta\\domestic\\white', { persist: false });
  expect(rememberedOutputDir('white', 'domestic')).toBe('');
});

test('what was chosen is remembered for its page, until all results get a new root', async () => {
  rememberOutputDir('white', 'domestic', 'E:\\白底');
  await show('white');
  expect(shown()).toBe('E:\\白底');
  host.selectDirectory.mockResolvedValue('E:\\新');
  await choose();
  expect([shown(), rememberedOutputDir('white', 'domestic')]).toEqual(['E:\\新', 'E:\\新']);
  expect(changed).toHaveBeenLastCalledWith('E:\\新');

  await act(async () => rememberDefaultOutputRoot('F:\\'));
  expect([shown(), place.lastChild?.textContent]).toEqual(['F:\\domestic\\white', 'F:\\domestic\\white']);
});

test('a folder that was chosen for one page never goes to another, nor to another account', async () => {
  const change = { page: () => show('poster'), account: async () => beginAccountScope({ actor_user_id: 2 }) };
  for (const happens of Object.values(change)) {
    await show('white');
    let answer = (_: string) => {};
    host.selectDirectory.mockReturnValue(
      new Promise((resolve) => {
        answer = resolve;
      }),
    );
    await choose();
    await happens();
    await act(async () => answer('E:\\晚'));
    expect(shown()).not.toBe('E:\\晚');
    expect(localStorage.getItem('orvx.output.dirs.v1')).toBeNull();
  }
});
