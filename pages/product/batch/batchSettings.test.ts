import { expect, test } from 'vitest';
import { firstBatchDraft } from './batchDraft';
import { batchSettings } from './batchSettings';

test.each(['detail', 'video'] as const)('a new setting of the kind %s counts by itself', (kind) => {
  const draft = { ...firstBatchDraft, outputDir: '/out', added: 1 };
  const settings = batchSettings({ kind, draft }, []);
  expect(settings).toHaveProperty('added', 1);
  expect(settings).not.toHaveProperty('outputDir');
});
