/*
 * Checks that the real subjects merge without a clash and that a reused scenario name stops the
 * merge.
 */
import { expect, test } from 'vitest';
import { scenariosOf, subjects } from './subjects';

test('a scenario name belongs to one subject', () => {
  expect(scenariosOf(subjects)).toHaveProperty('replyLost');
  const second = { routes: [], scenarios: { replyLost: { on: 'all' as const } } };
  expect(() => scenariosOf([...subjects, second])).toThrow('Duplicate scenario: replyLost');
});
