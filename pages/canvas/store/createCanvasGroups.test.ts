// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { deleteMultiSelection } from '../commands/deleteMultiSelection';
import { aNode, openTestEditor } from '../editor/testing/openTestEditor';

const nodes = [aNode('a'), aNode('b', 500, 100), aNode('c', 1000)];
const conflict = Object.assign(new Error('画布已被修改'), { detail: { code: 'canvas.revision_conflict' } });

it.each([
  ['a lost reply repeats the request', new Error('网络连接失败'), true],
  ['a conflict makes a new request', conflict, false],
])('a retry after %s', async (_, failure, repeated) => {
  const { groups, api } = await openTestEditor({ nodes });
  api.createCanvasGroup.mockRejectedValueOnce(failure);
  expect(await groups.create(nodes)).toBe(false);
  expect(groups.getState().error).not.toBe('');
  expect(await groups.create(nodes)).toBe(true);

  const [first, second] = api.createCanvasGroup.mock.calls.map(([, body]) => JSON.stringify(body));
  expect(first === second).toBe(repeated);
  expect(groups.getState()).toMatchObject({
    error: '',
    groups: [{ title: '分组', expected_revision: 7, bbox: { x: 0, y: 0, width: 1320, height: 320 } }],
  });
});

it('groups that could not be read in an outage are there after it', async () => {
  const { groups, api } = await openTestEditor({ nodes });
  vi.useFakeTimers();
  const offline = new Error('网络连接失败');
  api.listCanvasGroups.mockRejectedValueOnce(offline).mockRejectedValueOnce(offline);
  await groups.refresh();
  expect(await groups.create(nodes)).toBe(false);
  expect(groups.getState().error).not.toBe('');
  await vi.advanceTimersByTimeAsync(15_000);
  vi.useRealTimers();
  expect(groups.getState().error).toBe('');
});

it('a group that is made while the list is still being read hides no other', async () => {
  const { groups, api } = await openTestEditor({ nodes });
  const other = { id: 'other', title: '旧分组', node_ids: ['c'], bbox: { x: 0, y: 0, width: 1, height: 1 } };
  api.listCanvasGroups.mockResolvedValue({ groups: [other], revision: 7 });
  const reading = groups.refresh();
  await groups.create(nodes.slice(0, 2));
  await reading;
  expect(groups.getState().groups.map(({ id }) => id)).toEqual(['other', 'group']);
});

it.each([
  [[aNode('a'), aNode('a')], '请选择 1–200 个不重复的节点'],
  [Array.from({ length: 201 }, (_, index) => aNode(`n${index}`)), '请选择 1–200 个不重复的节点'],
  [[aNode('a', Number.NaN)], '节点位置无效'],
])('refuses members %# without a request', async (members, error) => {
  const { groups, api } = await openTestEditor({ nodes });
  await groups.create(members);
  expect([groups.getState().error, api.createCanvasGroup.mock.calls]).toEqual([error, []]);
});

it('a deletion of several nodes stops at the first refusal, and a retry takes the rest', async () => {
  const { editor, document, selection, api } = await openTestEditor({ nodes });
  selection.selectMany(['a', 'b', 'c']);
  api.deleteCanvasNode
    .mockResolvedValueOnce({})
    .mockRejectedValueOnce(Object.assign(new Error(), { status: 400 }));
  await expect(deleteMultiSelection(editor)).rejects.toThrow('部分节点未能删除，请重试');
  expect(selection.multiSelectedNodes().map(({ id }) => id)).toEqual(['b', 'c']);
  await deleteMultiSelection(editor);
  expect(document.getState().nodes).toEqual([]);
});
