import type { GenerationTask } from '../../pages/tasks/records/GenerationTask';
import type { TestClient } from './launchClient';

/** The records that a restart would find. A long list names them by their slots, see `StoredList`. */
export const storedTasks = (client: TestClient): Promise<GenerationTask[]> =>
  client.page.evaluate(() => {
    const key = Object.keys(localStorage).find((name) => /^orvx\.generation\.tasks.*actor-\d+$/.test(name));
    const load = (element: GenerationTask | number) =>
      typeof element === 'number' ? JSON.parse(localStorage[`${key}:item:${element}`]) : element;
    const elements: (GenerationTask | number)[] = JSON.parse(localStorage.getItem(key ?? '') ?? '[]');
    return elements.flatMap(load).map(load);
  });
