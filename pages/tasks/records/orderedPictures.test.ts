import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { aTask } from '../testing/aTask';
import { upsertGenerationTask } from './generationTaskStore';
import { isBeingOrdered, isOrdered, whileOrdered } from './orderedPictures';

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

test('an order holds back the same picture after the next sign-in, and not that of another account', async () => {
  openTestPage();
  const place = ['white', 'domestic'] as const;
  const isHeldFor = (actor_user_id: number) => {
    beginAccountScope({ actor_user_id });
    return isBeingOrdered(place, 'cup');
  };
  beginAccountScope({ actor_user_id: 1 });
  await whileOrdered(place, ['cup'], async () =>
    expect([2, 1, 2].map(isHeldFor)).toEqual([false, true, false]),
  );
  expect(isHeldFor(1)).toBe(false);
});
