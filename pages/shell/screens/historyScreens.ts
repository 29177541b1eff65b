import { later, type ScreenRows } from './screen';

export const historyScreens: ScreenRows = {
  history: later, // history/HistoryPage
  task_center: later, // history/TaskCenterPage
};
