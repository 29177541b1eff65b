const FAILED = '操作失败，请稍后重试。';

const RULES: readonly (readonly [RegExp, string])[] = [
  [
    /failed to fetch|networkerror|network error|load failed|econnreset|econnrefused|socket hang up|网络中断|网络异常/i,
    '网络异常',
  ],
  [/timeout|timed out|超时/i, '服务响应超时'],
  [/insufficient|quota|积分不足|余额不足|额度不足/i, '积分不足'],
  [/permission_denied|forbidden|权限不足|无权限|未开通/i, '权限不足'],
  [
    /https?:\/\/|[a-z0-9-]\.(?:com|cn|net|org|io)\b|\/v\d+\/|stack|traceback|provider|channel|upstream|api[_\s-]?key|secret|token|request\s+(?:failed|failure|error)|api\s+error/i,
    '服务暂时不可用，请稍后重试。',
  ],
];

/** Sentences about the user's own input and task, which are shown as the service wrote them. */
const OWN_WORDS =
  /参数|图片|文件|格式|大小|类型|不能为空|必填|超过|至少|最多|不支持|请登录|账号|任务不存在|请求过于频繁|服务暂时不可用|模型分析异常|分析失败|生成失败|服务端未返回|素材上传失败|任务仍在后台|客户端未重复提交|操作失败/;

/** The short wording of the image-set designer. */
export function ecommerceSetErrorText(text: string): string {
  const trimmed = text.trim();
  const rule = RULES.find(([words]) => words.test(trimmed));
  return rule?.[1] ?? (OWN_WORDS.test(trimmed) ? trimmed : FAILED);
}
