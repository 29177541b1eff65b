import { expect, test } from 'vitest';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildMultiImageRequest } from '../../../contracts/legacy/imageRequests';
import { droppedFiles } from '../../ui/acceptedImageFiles';
import { aTask } from '../testing/aTask';
import type { RegenerateRequest } from './GenerationTask';
import { asksFor, fileAddress, requestKey, requestKeys } from './requestKey';

const file = { name: 'cup.png', size: 7, type: 'image/png', lastModified: 1_766_800_000_000 };

const request = (id: string, changes: object = {}, url = fileAddress(file)): RegenerateRequest => ({
  submitMethod: 'generation',
  payload: buildMultiImageRequest({
    businessMode: 'domestic',
    modelFamily: 'nano',
    sizeTier: '1K',
    aspectRatio: '1:1',
    outputCount: 1,
    userRequirements: '杯子',
    urls: [url],
    imageRefs: [{ placeholder: '商品图1', label: '商品图1', role: 'product', id: `image-${id}`, url }],
    clientRequestId: id,
    ...changes,
  }),
});
const keyOf = (changes: object = {}, of = file) => requestKey((id) => request(id, changes, fileAddress(of)));

/** The browser makes a new file for each paste. */
const pasted = (age: number): File => {
  const [picture] = droppedFiles([new File(['x'], 'image.png', { lastModified: Date.now() - age })]);
  if (!picture) throw new Error('The paste was empty.');
  return picture;
};

test.each<[string, string, string, boolean]>([
  ['blanks around the prompt', keyOf({ userRequirements: ' 杯子 ' }), keyOf(), true],
  ['another prompt', keyOf({ userRequirements: '茶杯' }), keyOf(), false],
  ['another size', keyOf({ sizeTier: '4K' }), keyOf(), false],
  ['another file', keyOf({}, { ...file, size: 8 }), keyOf(), false],
  ['another file of the same name and size', keyOf({}, { ...file, lastModified: 1 }), keyOf(), false],
  ['a screenshot that is pasted again', keyOf({}, pasted(0)), keyOf({}, pasted(300)), true],
  [
    'the name that a pasted picture gets',
    keyOf({}, { ...file, name: 'pasted-image-1766800000000-1.png' }),
    keyOf({}, { ...file, name: 'pasted-image-1766800009999-2.png' }),
    true,
  ],
])('%s', (_, one, other, isSame) => expect(one === other).toBe(isSame));

test('the keys of many files are those that each would get alone', () => {
  const files = ['cup.png', 'lamp.png'].map((name) => new File([name], name, { type: 'image/png' }));
  const alone = files.map((one) => keyOf({}, one));
  expect(requestKeys((id, url) => request(id, {}, url), files)).toEqual(alone);
  expect(new Set(alone).size).toBe(2);
});

test('a form that the builder refuses has no key, and no request asks for it', () => {
  const key = requestKey(() => {
    throw new UserRefusal('请输入提示词');
  });
  expect(key).toBe('');
  expect(asksFor(aTask(), key)).toBe(false);
});
