import { expect, test } from 'vitest';
import { mergeUnique } from '../../contracts/values/mergeUnique';
import { createApiClient } from './ApiClient';
import { connectService, type ServiceConnection } from './transport/ServiceConnection';

const modules = import.meta.glob<Record<string, (service: ServiceConnection) => object>>(
  ['./calls/**/*Calls.ts'],
  { eager: true },
);

test('no two families of calls define the same method', () => {
  const families = Object.values(modules)
    .flatMap((exports) => Object.entries(exports))
    .filter(([name]) => name.endsWith('Calls'))
    .map(([, family]) => family(connectService()));
  const methods = Object.keys(mergeUnique(...families) as object);
  expect(methods).toEqual(expect.arrayContaining(Object.keys(createApiClient())));
});
