import { afterEach, describe, expect, test, vi } from 'vitest';
import { faceBoxesFromPoses } from './faceBoxes';
import { groupPosesBySignature, type OutfitPoseGroups } from './groupPosesBySignature';
import type { Landmark, Person } from './landmarks';
import { poseSignature, poseSignaturesSimilar } from './poseSignature';
import { runPoseDetectionWorker } from './runPoseDetectionWorker';

/** A front view with the wrists and elbows at the given height. */
function person({ arms = 0.5, shift = 0, size = 1, hidden = [] as number[] } = {}): Person {
  const place = (index: number): [number, number] => {
    const side = index % 2 ? 1 : -1;
    if (index <= 10) return [0.5 + side * 0.04, index >= 9 ? 0.14 : 0.1];
    if (index <= 12) return [0.5 + side * 0.1, 0.2];
    return index <= 22 ? [0.5 + side * 0.2, arms] : [0.5 + side * 0.08, index <= 24 ? 0.5 : 0.8];
  };
  return Array.from({ length: 33 }, (_, index): Landmark => {
    const [x, y] = place(index);
    return { x: x * size + shift, y: y * size, visibility: hidden.includes(index) ? 0.4 : 1 };
  });
}
const signature = (options?: Parameters<typeof person>[0]) => poseSignature(person(options), 600, 800);

test.each([
  ['moved and smaller', { shift: 0.2, size: 0.5 }, true],
  ['arms raised', { arms: 0.05 }, false],
  ['a hidden shoulder', { hidden: [11] }, false],
  ['five joints', { hidden: [13, 14, 15, 16, 25, 26, 27] }, false],
  ['a tiny body', { size: 0.1 }, false],
])('similarity to the same person, %s', (_, options, similar) => {
  expect(poseSignaturesSimilar(signature(), signature(options))).toBe(similar);
});

test.each<[OutfitPoseGroups, string[]]>([
  [{}, ['姿势 1', '姿势 2', '姿势 1', '']],
  [{ d: { group: '姿势 1', status: 'manual' } }, ['姿势 2', '姿势 3', '姿势 2', '姿势 1']],
  [{ b: { group: '姿势 4', status: 'detected' } }, ['姿势 1', '姿势 4', '姿势 1', '']],
  [{ b: { group: '姿势 1', status: 'detected' } }, ['姿势 1', '姿势 2', '姿势 1', '']],
  [{ c: { group: '站立', status: 'manual' } }, ['站立', '姿势 1', '站立', '']],
])('groups after %j', (before, names) => {
  const signatures = new Map(
    Object.entries({ a: signature(), b: signature({ arms: 0 }), c: signature(), d: null }),
  );
  const photos = [...signatures.keys()].map((id) => ({ id }));
  const groups = groupPosesBySignature(photos, signatures, before);
  expect(photos.map(({ id }) => groups[id]?.group)).toEqual(names);
});

test.each<[string, Person[], number, boolean]>([
  ['one person', [person()], 1, false],
  ['a face at the edge', [person({ shift: 0.48 })], 1, false],
  ['nobody', [], 0, true],
  ['a hidden mouth', [person({ hidden: [9, 10] })], 1, true],
  ['a second person without a face', [person(), person({ hidden: [0, 1, 2, 3, 4, 5, 6] })], 1, true],
  ['a crowd', Array(5).fill(person()), 5, true],
])('face boxes of %s', (_, persons, count, needsReview) => {
  const found = faceBoxesFromPoses(persons, 600, 800);
  expect([found.boxes.length, found.needsReview]).toEqual([count, needsReview]);
});

describe('the worker is terminated', () => {
  afterEach(() => {
    vi.unstubAllGlobals();
    vi.useRealTimers();
  });

  test.each<[string, (worker: Worker, abort: AbortController) => void]>([
    ['人体检测已取消', (_, abort) => abort.abort()],
    ['人体检测超时', () => vi.advanceTimersByTime(30_000)],
    ['本地人体模型不可用', (worker) => worker.onmessage?.({ data: { ok: false } } as MessageEvent)],
  ])('%s', async (message, happen) => {
    vi.useFakeTimers();
    const worker = { postMessage() {}, terminate: vi.fn() };
    vi.stubGlobal('Worker', new Proxy(class {}, { construct: () => worker }));
    const abort = new AbortController();
    const detection = runPoseDetectionWorker({} as ImageBitmap, '', abort.signal);
    happen(worker as unknown as Worker, abort);
    await expect(detection).rejects.toThrow(message);
    expect(worker.terminate).toHaveBeenCalledOnce();
  });
});
