import { expect, test } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { transportError } from '../../../contracts/errors/transportError';
import type { ApiClient } from '../../api/ApiClient';
import { Subaccounts } from './Subaccounts';
import type { Subaccount } from './subaccountsFromResponse';

/** The service creates the first sub-account named so, and its reply is lost. */
async function losingReplies(items: { id: number; username: unknown }[] = []) {
  const service = { isListing: true };
  const client = {
    async listSubaccounts() {
      if (!service.isListing) throw transportError('network_error');
      return { items };
    },
    async createSubaccount({ username }: { username: string }) {
      if (items.some((item) => item.username === username))
        throw new ApiRequestError(409, { detail: '登录账号已存在' });
      items.push({ id: items.length, username });
      throw transportError('network_error');
    },
  };
  const subaccounts = new Subaccounts(client as unknown as ApiClient);
  await subaccounts.load();
  subaccounts.showForm(true);
  subaccounts.changeDraft({ username: 'lin', password: 'secret' });
  return { subaccounts, service };
}

const created = {
  rows: [{ login: 'lin' }],
  draft: { username: '' },
  message: { text: '子账号已创建', tone: 'success', place: 'create' },
};

test('a sub-account whose reply was lost is found in the list at once', async () => {
  const { subaccounts } = await losingReplies();
  await subaccounts.create();
  expect(subaccounts.getState()).toMatchObject(created);
});

test('a sub-account that could not be looked up either is found by the next press', async () => {
  const { subaccounts, service } = await losingReplies();
  service.isListing = false;
  await subaccounts.create();
  expect(subaccounts.getState().message).toMatchObject({ tone: 'error', place: 'create' });
  service.isListing = true;
  await subaccounts.create();
  expect(subaccounts.getState()).toMatchObject(created);
});

test('a name that was taken before is refused', async () => {
  const { subaccounts } = await losingReplies([{ id: 1, username: 'lin' }]);
  await subaccounts.create();
  expect(subaccounts.getState().message).toMatchObject({
    tone: 'error',
    text: expect.stringContaining('已存在'),
  });
});

test('a creation that fails once its form is closed is told above the table', async () => {
  const { subaccounts } = await losingReplies([{ id: 1, username: 'lin' }]);
  const creating = subaccounts.create();
  subaccounts.showForm(false);
  await creating;
  const text = expect.stringMatching(/^子账号未创建：.*已存在/);
  expect(subaccounts.getState().message).toMatchObject({ text, place: 'list' });
});

test('what is typed while a sub-account is being created stays', async () => {
  const subaccounts: Subaccounts = new Subaccounts({
    listSubaccounts: async () => ({ items: [] }),
    createSubaccount: async () => subaccounts.changeDraft({ username: 'wang' }),
  } as unknown as ApiClient);
  subaccounts.changeDraft({ username: 'lin', password: 'secret' });
  await subaccounts.create();
  const message = { tone: 'success', text: expect.stringContaining('lin 已创建') };
  expect(subaccounts.getState()).toMatchObject({ draft: { username: 'wang' }, message });
});

test('a limit that could not be saved is told above the table once its form is closed', async () => {
  const subaccounts = new Subaccounts({
    listSubaccounts: async () => ({
      items: ['lin', 'wang'].map((username, id) => ({ id: id + 1, username })),
    }),
    updateSubaccount: async () => Promise.reject(new ApiRequestError(429, { detail: '发送太频繁' })),
  } as unknown as ApiClient);
  await subaccounts.load();
  const [lin, wang] = subaccounts.getState().rows as [Subaccount, Subaccount];
  subaccounts.toggleEditing(lin.key);
  await subaccounts.saveTotalLimit(lin, '5');
  expect(subaccounts.getState().message.place).toBe(`edit ${lin.key}`);
  const saving = subaccounts.saveTotalLimit(lin, '5');
  subaccounts.toggleEditing(wang.key);
  await saving;
  expect(subaccounts.getState()).toMatchObject({
    editing: wang.key,
    message: { text: expect.stringMatching(/^lin 的总额度未更新/), place: 'list' },
  });
});
