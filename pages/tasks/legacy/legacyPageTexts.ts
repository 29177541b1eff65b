import { SUBMISSION_UNCONFIRMED_MESSAGE } from '../../../contracts/errors/unknownOutcome';
import { taskStatusFromResponse } from '../../api/taskReply';
import type { ProgressKind } from '../records/simulatedProgress';
import type { TaskTexts } from '../records/TaskUnderway';
import {
  displayTaskProgress,
  publicGenerationProgressDetail,
  publicTaskCode,
  statusFromService,
} from '../records/taskDisplay';
import type { ShownSaveOutcome } from '../saving/saveResults';

/** The card texts of a legacy image request. A page overrides only those that differ. */
export interface LegacyPageTexts {
  /** The request could not be stored, so it was not sent. */
  notStored: string;
  /** Nothing was accepted, and nothing charged. */
  refused(reason: string, error: unknown): TaskTexts;
  /** It may have been accepted: after an error, or after an answer that names no task. */
  unconfirmed(error?: unknown): TaskTexts;
  accepted(taskId: string): TaskTexts;
  /** The task is running; `polls` counts the queries so far. */
  polled(reply: unknown, polls: number, kind: ProgressKind): TaskTexts;
  /** A poll failed, and polling continues. */
  reconnecting(failures: number, budget: number): TaskTexts;
  /** Polling has stopped, and recovery takes over. */
  interrupted(reason: string): TaskTexts;
  failed(reason: string): TaskTexts;
  /** The task is done, and its reply names no result yet. */
  noResultYet: string;
  saving(count: number): TaskTexts;
  /** Without it: "已自动保存 3 张图片", or what is missing. */
  saved?(outcome: ShownSaveOutcome): TaskTexts;
}

/** Begins the message of a task whose last poll failed. */
export const RECONNECTING = '服务端连接波动，正在重试';

export const defaultTexts: LegacyPageTexts = {
  notStored: '本地未能保存原请求，请检查存储空间后再提交',
  refused: (message) => ({ status: '提交失败', progress: 100, message }),
  unconfirmed: () => ({ status: '等待恢复', progress: 40, message: SUBMISSION_UNCONFIRMED_MESSAGE }),
  accepted: (taskId) => ({ status: '生成中', progress: 55, message: publicTaskCode(taskId) }),
  polled: (reply, polls, kind) => ({
    status: statusFromService(taskStatusFromResponse(reply)),
    progress: displayTaskProgress(reply, polls, kind),
    message: publicGenerationProgressDetail(reply, polls, kind),
  }),
  reconnecting: (failures, budget) => ({
    status: '生成中',
    message: `${RECONNECTING}（${failures}/${budget}）`,
  }),
  interrupted: (message) => ({ status: '等待恢复', message }),
  failed: (message) => ({ status: '生成失败', progress: 100, message }),
  noResultYet: '结果同步中',
  saving: (count) => ({ status: '保存中', progress: 95, message: `已生成 ${count} 个结果，正在并行保存` }),
};
