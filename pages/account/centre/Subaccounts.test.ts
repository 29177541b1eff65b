import { expect, test } from 'vitest';
import { transportError } from '../../../contracts/errors/transportError';
import type { ApiClient } from '../../api/ApiClient';
import { Subaccounts } from './Subaccounts';

test('a sub-account whose reply was lost is listed, so that nobody creates another one', async () => {
  const items: { id: number; username: unknown }[] = [];
  const client = {
    listSubaccounts: async () => ({ items }),
    async createSubaccount({ username }: { username: string }) {
      items.push({ id: 1, username });
      throw transportError('request_timeout');
    },
  };
  const subaccounts = new Subaccounts(client as unknown as ApiClient);
  subaccounts.changeDraft({ username: 'lin', password: 'secret' });
  await subaccounts.create();
  expect(subaccounts.getState()).toMatchObject({
    rows: [{ login: 'lin' }],
    message: { tone: 'error', place: 'create' },
  });
});

test('what is typed while a sub-account is being created stays', async () => {
  const subaccounts: Subaccounts = new Subaccounts({
    listSubaccounts: async () => ({ items: [] }),
    createSubaccount: async () => subaccounts.changeDraft({ username: 'wang' }),
  } as unknown as ApiClient);
  subaccounts.changeDraft({ username: 'lin', password: 'secret' });
  await subaccounts.create();
  expect(subaccounts.getState()).toMatchObject({ draft: { username: 'wang' }, message: { tone: 'success' } });
});
