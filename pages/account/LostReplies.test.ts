import { expect, test } from 'vitest';
import { ApiRequestError } from '../../contracts/errors/ApiRequestError';
import { LostReplies } from './LostReplies';

test('a request that failed is not taken for another one with the same title', async () => {
  const listed: string[] = [];
  const replies = new LostReplies();
  const send = (request: string, id: string) =>
    replies.send(
      request,
      async () => [...listed],
      async () => {
        if (!id) throw new ApiRequestError(500, {});
        listed.push(id);
        return id;
      },
    );
  await expect(send('first', '')).rejects.toThrow();
  expect(await send('second', 'T1')).toBe('T1');
  expect(await send('first', 'T2')).toBe('T2');
});

test('a service that cannot list its tickets still takes one', async () => {
  const list = () => Promise.reject(new ApiRequestError(500, {}));
  expect(await new LostReplies().send('first', list, async () => 'T1')).toBe('T1');
});
