import type { AgentConversation, AgentImageRun, AgentMessage } from '../conversation/AgentConversation';
import { isHttpsText } from '../conversation/agentAssets';

const STATE_WORDS: Record<AgentImageRun['state'], string> = {
  preparing: '准备提交',
  running: '生成中',
  saving: '结果保存中',
  completed: '已完成',
  failed: '生成未完成',
  needs_recovery: '正在恢复连接',
};

const put = <Item extends { id: string }>(list: Item[], item: Item): Item[] =>
  list.some(({ id }) => id === item.id)
    ? list.map((old) => (old.id === item.id ? item : old))
    : [...list, item];

/** Adds the run's pictures as assets and rewrites its tool message. Merging the same run again changes nothing. */
export function mergeRunIntoConversation(
  conversation: AgentConversation,
  run: AgentImageRun,
): AgentConversation {
  const assets = [...conversation.assets];
  const resultIds: string[] = [];
  for (const task of run.tasks) {
    const originals = task.generationOriginalResultImages;
    for (const [index, url] of (originals?.length ? originals : (task.resultImages ?? [])).entries()) {
      if (!isHttpsText(url)) continue;
      const id = `result-${task.id}-${index}`;
      resultIds.push(id);
      if (assets.some((asset) => asset.id === id)) continue;
      const name = `结果 ${assets.filter(({ role }) => role === 'result').length + 1}`;
      assets.push({ id, name, url, kind: 'image', role: 'result', sourceTaskId: task.taskId });
    }
  }
  const { model, ratio, resolution, count } = run.action;
  const summary = `生成记录：${STATE_WORDS[run.state]}。模型 ${model}，${ratio}，${resolution}，${count} 张。`;
  const lines = resultIds.map((id) => `${assets.find((asset) => asset.id === id)?.name}：素材编号 ${id}`);
  const earlier = conversation.messages.find(({ runId, role }) => runId === run.id && role === 'tool');
  const message: AgentMessage = {
    id: earlier?.id ?? `run-${run.id}`,
    role: 'tool',
    content: [summary + (run.error ?? ''), ...lines].join('\n'),
    runId: run.id,
    assetIds: resultIds,
    createdAt: earlier?.createdAt ?? run.createdAt,
  };
  return {
    ...conversation,
    assets,
    messages: put(conversation.messages, message),
    runs: put(conversation.runs, run),
  };
}
