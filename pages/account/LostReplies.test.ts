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

test('a service that is busy for a while gets one request, although the reply is lost', async () => {
  const listed: string[] = [];
  let isBusy = true;
  const replies = new LostReplies();
  const press = () =>
    replies.send(
      'first',
      async () => {
        if (isBusy) throw new ApiRequestError(502, {});
        return [...listed];
      },
      async () => {
        listed.push(`T${listed.length + 1}`);
        throw new ApiRequestError(504, {});
      },
    );
  await expect(press()).rejects.toThrow();
  isBusy = false;
  await press().catch(() => {});
  expect(await press()).toEqual({ id: 'T1' });
  expect(listed).toEqual(['T1']);
});
