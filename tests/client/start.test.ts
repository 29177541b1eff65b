import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { launchClient, type TestClient } from './launchClient';

let client: TestClient;
beforeEach(async () => {
  client = await launchClient();
});
afterEach(() => client.close());

/** Every process whose environment names the client's own folder. */
const processesOf = ({ root }: TestClient) =>
  readdirSync('/proc').filter((pid) => {
    try {
      return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`HOME=${root}`);
    } catch {
      return false;
    }
  });

test('the window opens with the page, `orvanta` and its label', async () => {
  const { clientEditionLabel, platform, practiceLogin } = await client.page.evaluate(() => ({ ...orvanta }));
  expect({ clientEditionLabel, platform, practiceLogin }).toEqual({
    clientEditionLabel: '开发版',
    platform: 'linux',
    practiceLogin: client.service.login,
  });
});
