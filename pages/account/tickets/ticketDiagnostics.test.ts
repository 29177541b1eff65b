// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import {
  buildTicketDiagnosticLog,
  failedTaskTicketContent,
  sanitizeTicketDiagnosticText,
  taskFailureDiagnosticBlock,
} from './ticketDiagnostics';

// The stubbed `orvanta` is a global and would otherwise reach into the next test.
afterEach(() => vi.unstubAllGlobals());

// The closing quote of a key is swallowed with the value, so masked JSON need not be valid JSON
// any more. The prompt row has escaped quotes inside, which must not end the value early, and the
// last row lacks its closing quote, so everything up to the end is hidden.
test.each([
  ['Authorization: Bearer abc.DEF-1 end', 'Authorization: Bearer <redacted> end'],
  ['password=abc, next', 'password=<redacted>, next'],
  ['{"access_token":"abc d","a":1}', '{"access_token=<redacted>,"a":1}'],
  ['{\\"access_token\\":\\"abc\\",\\"a\\":1}', '{\\"access_token=<redacted>,\\"a\\":1}'],
  ["{'refresh_token': 'abc'}", "{'refresh_token=<redacted>}"],
  ['session at_12.ab-c', 'session at_<redacted>'],
  ['{"prompt":"a \\"b\\" c","x":2}', '{"prompt":"<redacted>","x":2}'],
  ['见 https://a.test/x?sign=1，再试', '见 <url>，再试'],
  ['{"access_token":"cut o', '{"access_token=<redacted>'],
])('%s is sent as %s', (text, sanitized) => {
  expect(sanitizeTicketDiagnosticText(text)).toBe(sanitized);
});

const wording = { publicTaskStatus: () => '生成失败', publicTaskFailureMessage: () => '画面含有违规内容' };

test('a task is described by what helps to find it', () => {
  // 140 is clamped to 100. The message appears both in the wording and in the reply but is printed
  // once. `prompt` is no diagnostic key and stays out, while the `detail` inside the array is
  // found and masked.
  const reply = {
    task_id: 't1',
    data: {
      progress: 140,
      message: '画面含有违规内容',
      status_code: 500,
      prompt: '杯子',
      errors: [{ detail: 'password: 1' }],
    },
  };
  expect(taskFailureDiagnosticBlock(reply, wording)).toBe(
    [
      '服务端任务诊断：',
      '- 任务ID：t1',
      '- 状态：生成失败',
      '- 进度：100%',
      '- 错误信息：画面含有违规内容',
      '- 错误信息：500',
      '- 错误信息：password=<redacted>',
    ].join('\n'),
  );
  // With neither a message nor a reply, the status has to serve as the reason. The missing title
  // and count take their defaults, and '1.50' loses its trailing zero.
  const task = { id: 'r1', status: '生成失败', updatedAt: '2026-01-02', chargedPoints: '1.50' };
  const content = failedTaskTicketContent(task, wording);
  expect(content).toContain('- 错误原因：生成失败\n- 客户端状态：生成失败\n- 任务名称：生成任务');
  expect(content).toContain('- 输出张数：1\n- 已扣点数：1.5 点\n- 更新时间：2026-01-02');
});

test('the local log excerpt is truncated, and its absence is stated', async () => {
  // One task more than the log takes. Ids are cut to their last eight characters, so 'request-4'
  // appears as 'equest-4', and the sixth, 'request-5', is left out.
  const tasks = Array.from({ length: 6 }, (_, index) => ({
    id: `request-${index}`,
    status: 'x',
    updatedAt: 'y',
  }));
  vi.stubGlobal('orvanta', { diagnosticLog: async () => 'a'.repeat(5000) });
  const log = await buildTicketDiagnosticLog(null, ' task-1234567890ab ', tasks);
  expect(log).toContain('关联任务：1234567890ab\n');
  expect(log).toContain('equest-4');
  expect(log).not.toContain('equest-5');
  // The limit includes the notice of the cut: 5000 characters come down to exactly 1800.
  expect(log.split('最近接口日志：\n')[1]).toHaveLength(1800);
  // A host that fails to deliver its log must not make the ticket fail.
  vi.stubGlobal('orvanta', { diagnosticLog: () => Promise.reject(new Error('x')) });
  expect(await buildTicketDiagnosticLog(null, '', [])).toContain('未读取到本地接口日志');
});
