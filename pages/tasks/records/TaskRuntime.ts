import { type Message, type MessageReason, noMessage } from '../../ui/Tone';
import type { GenerationTask } from './GenerationTask';
import { pendingStep, type RuntimeStep, stepTime } from './RuntimeStep';
import { recordMessage } from './recordMessage';
import { isAt } from './requestStage';
import { DEFAULT_STEP_LABELS, runtimeLogsForStoredTask } from './storedTaskSteps';

const STATUS_LABELS = {
  idle: '等待生成',
  validating: '校验素材',
  uploading: '上传素材',
  submitting: '提交任务',
  generating: '生成中',
  submitted: '已提交',
  completed: '已完成',
  failed: '生成失败',
};

/** What a page shows while it works on a request. */
export interface TaskRuntime {
  status: keyof typeof STATUS_LABELS;
  message: string;
  /** Of the message. */
  reason?: MessageReason;
  logs: RuntimeStep[];
  taskId?: string;
  estimatedPoints?: string;
  chargedPoints?: string;
}

export const runtimeStatusLabel = (status: TaskRuntime['status']): string => STATUS_LABELS[status];

/** The form can't be sent again yet. A request that the service works on leaves it free. */
export const isRuntimeBusy = ({ status }: TaskRuntime): boolean =>
  status === 'validating' || status === 'uploading' || status === 'submitting';

export const createRuntime = (labels: readonly string[] = DEFAULT_STEP_LABELS): TaskRuntime => ({
  status: 'idle',
  message: '等待提交任务',
  logs: labels.map(pendingStep),
});

export const toolRuntime = (): TaskRuntime => createRuntime();

/** Moves on to a step: all steps before it that haven't failed are done. */
export function setRuntimeStep(
  runtime: TaskRuntime,
  index: number,
  status: RuntimeStep['status'],
  detail?: string,
): TaskRuntime {
  const logs = runtime.logs.map((step, place): RuntimeStep => {
    if (place > index || (place < index && step.status === 'failed')) return step;
    const time = stepTime(step);
    return place === index ? { ...step, status, detail, time } : { ...step, status: 'done', time };
  });
  return { ...runtime, logs };
}

/** For a form that is refused before anything is read or sent. */
export const validationRuntime = (message: string): TaskRuntime => ({
  ...setRuntimeStep(toolRuntime(), 0, 'failed', message),
  status: 'failed',
  message,
});

function statusOfStoredTask(task: GenerationTask): TaskRuntime['status'] {
  if (isAt(task, 'failed', 'cancelled', 'unsaved')) return 'failed';
  if (isAt(task, 'saved')) return 'completed';
  return task.taskId ? 'generating' : 'submitted';
}

export const runtimeFromStoredTask = (task: GenerationTask): TaskRuntime => ({
  status: statusOfStoredTask(task),
  message: recordMessage(task).text || task.status || '',
  reason: recordMessage(task).reason,
  logs: task.runtimeLogs?.length ? task.runtimeLogs : runtimeLogsForStoredTask(task),
  taskId: task.taskId,
  estimatedPoints: task.estimatedPoints,
  chargedPoints: task.chargedPoints,
});

/** What a form shows above its button. */
export function runtimeFailure({ status, message, reason }: TaskRuntime): Message {
  if (reason === 'repeated') return { text: message, tone: 'warning', reason };
  return status === 'failed' ? { text: message, tone: 'error', reason } : noMessage;
}
