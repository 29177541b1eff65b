import type { TestClient } from '../../tests/client/launchClient';

export interface WalkStep {
  /** What is done, in a few words: it names the screenshot too. */
  name: string;
  run(client: TestClient): Promise<void>;
}

export const steps: WalkStep[] = [
  {
    name: 'the window opens',
    run: ({ page }) => page.locator('#root > *').first().waitFor(),
  },
];
