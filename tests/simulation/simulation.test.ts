import { expect, test } from 'vitest';
import { describeReport, playHistories } from './playHistories';

// `npm run simulate` plays chosen flows, more histories, or one history with its log.

test('in every simulated history users pay once and lose nothing', { timeout: 15 * 60_000 }, async () => {
  const reports = await playHistories({}, (report) => process.stdout.write(`${describeReport(report)}\n`));

  expect(reports.length, 'flows played').toBeGreaterThan(0);
  expect(
    reports.filter(({ charges }) => charges === 0).map(describeReport),
    'flows without a charge',
  ).toEqual([]);
  expect(reports.filter(({ failures }) => failures.length > 0).map(describeReport)).toEqual([]);
});
