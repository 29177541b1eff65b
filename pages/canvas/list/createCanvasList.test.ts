// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { createCanvasList } from './createCanvasList';

test('a canvas that is deleted while the list loads stays deleted, and its editor closes', async () => {
  const items = ['a', 'b'].map((id) => ({ id, title: id }));
  const replies: ((reply: object) => void)[] = [];
  const listCanvases = () => new Promise<object>((resolve) => replies.push(resolve));
  const list = createCanvasList({ listCanvases, deleteCanvas: vi.fn() } as unknown as ApiClient);
  const loading = list.load();
  list.open({ id: 'b', title: 'b' });
  await list.remove('b');
  replies[0]?.({ items });
  await loading;
  expect(list.getState()).toMatchObject({ items: [{ id: 'a' }], openCanvas: null });
});

test.each([
  ['was deleted on another computer leaves the list', ['a'], { items: [{ id: 'a' }], error: '' }],
  ['could not be deleted stays', ['a', 'b'], { items: [{ id: 'a' }, { id: 'b' }], error: '删除失败' }],
])('a canvas that %s', async (_, stored, expected) => {
  const listed = ['a', 'b'];
  const listCanvases = async () => ({ items: listed.map((id) => ({ id })) });
  const deleteCanvas = async () => {
    listed.splice(0, 2, ...stored);
    throw new Error();
  };
  const list = createCanvasList({ listCanvases, deleteCanvas } as unknown as ApiClient);
  await list.load();
  await list.remove('b');
  expect(list.getState()).toMatchObject(expected);
});

test('the failure of an action is taken back by the next one', async () => {
  const deleteCanvas = vi.fn().mockRejectedValueOnce(new Error());
  const listCanvases = async () => ({ items: [{ id: 'a' }] });
  const list = createCanvasList({ listCanvases, deleteCanvas } as unknown as ApiClient);
  await list.load();
  await list.remove('a');
  await list.remove('a');
  expect(list.getState()).toMatchObject({ items: [], error: '' });
});

test('a new canvas that is slow to come does not replace the one that was opened meanwhile', async () => {
  let answer = (_canvas: object) => {};
  const createCanvas = () => new Promise((resolve) => (answer = resolve));
  const list = createCanvasList({ createCanvas } as unknown as ApiClient);
  const creating = list.create();
  list.open({ id: 'a', title: 'a' });
  answer({ id: 'new', title: '未命名画布' });
  await creating;
  expect(list.getState()).toMatchObject({ openCanvas: { id: 'a' }, busyKey: '' });
});

test.each([
  [50, { longList: 'answered', count: 50, cutAt: 0 }],
  [60, { longList: 'answered', count: 60, cutAt: 0 }],
  [60, { longList: 'refused', count: 50, cutAt: 50 }],
  [201, { longList: 'answered', count: 200, cutAt: 200 }],
])('of %i canvases: %j', async (stored, { longList, count, cutAt }) => {
  const canvases = Array.from({ length: stored }, (_, index) => ({ id: `${index}`, title: '' }));
  const listCanvases = async (limit: number) => {
    if (limit > 50 && longList === 'refused') throw new Error('refused');
    return { items: canvases.slice(0, limit) };
  };
  const list = createCanvasList({ listCanvases } as unknown as ApiClient);
  await list.load();
  expect(list.getState()).toMatchObject({ items: canvases.slice(0, count), cutAt, loadFailed: false });
});
