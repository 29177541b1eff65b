import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { aTask } from '../testing/aTask';
import { upsertGenerationTask } from './generationTaskStore';
import { isOrdered, whileOrdered } from './orderedPictures';

test('an order holds back the earlier cards of its pictures, and not its own that has failed already', async () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const card = (id: string) => aTask({ id, page: 'white', details: { pictureKey: 'cup' } });
  const cards = [card('earlier'), card('own')];
  upsertGenerationTask(card('earlier'));
  await whileOrdered(['white', 'domestic'], ['cup'], async () => {
    upsertGenerationTask(card('own'));
    expect(cards.map(isOrdered)).toEqual([true, false]);
  });
  expect(cards.map(isOrdered)).toEqual([false, false]);
});
