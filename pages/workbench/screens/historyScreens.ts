import { type ScreenRows, screen } from './screen';

export const historyScreens: ScreenRows = {
  history: screen(async () => (await import('../../history/results/HistoryPage')).HistoryPage),
  task_center: screen(async () => (await import('../../history/task-center/TaskCenterPage')).TaskCenterPage),
};
