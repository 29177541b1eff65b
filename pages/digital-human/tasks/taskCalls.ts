import type { ApiClient } from '../../api/ApiClient';
import type { TaskKind } from './DigitalHumanTask';

type TaskCalls = Record<
  TaskKind,
  {
    submit: ApiClient['submitDigitalHumanTask'];
    get: ApiClient['getDigitalHumanTask'];
    list: ApiClient['listDigitalHumanHistory'];
  }
>;

export const callsOf = (client: ApiClient): TaskCalls => ({
  tts: {
    submit: client.submitDigitalHumanTtsTask,
    get: client.getDigitalHumanTtsTask,
    list: client.listDigitalHumanTtsTasks,
  },
  video: {
    submit: client.submitDigitalHumanTask,
    get: client.getDigitalHumanTask,
    list: client.listDigitalHumanHistory,
  },
});
