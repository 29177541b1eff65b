import { resultUrls, type Task } from '../../../service/state/Task';

/** How many tiles a collage has, by the workspace of its request. */
const TILES: Readonly<Record<string, number>> = { buyer_show: 4, product: 4, product_main: 4, detail: 9 };

/** The pictures that a task must leave as files: its results, or their tiles. */
export function filesOf(task: Task): string[] {
  const length = TILES[String(task.request.workspace)];
  return resultUrls(task).flatMap((url) =>
    length ? Array.from({ length }, (_, tile) => `${url}#${tile + 1}`) : url,
  );
}
