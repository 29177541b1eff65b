/**
 * Every refusal of the service. The client rewords a message when it finds certain words anywhere in the
 * reply, so each text is plain and names them only where that wording is wanted; a test watches over it.
 */
export const refusals = {
  badJson: { status: 400, detail: '请求不是有效的内容' },
  badRequest: { status: 422, detail: '请求内容不符合约定' },
  noSuchRoute: { status: 404, detail: '没有这个地址' },
  hotProductMissing: { status: 404, detail: '采集记录不存在' },
  localRunLease: { status: 409, detail: '本机任务已被领取或已经结束' },
  templateOutdated: { status: 409, detail: '模板已被更新' },
  unknownRecord: { status: 400, detail: '没有找到这条记录' },
  internal: { status: 500, detail: '服务内部出错' },
  tooOften: { status: 429, detail: '请求过于频繁' },
  noAnswer: { status: 502, detail: '服务暂时没有响应' },
  maintenance: { status: 503, detail: '服务维护中' },

  loginEnded: { status: 401, detail: '登录状态已失效' },
  deviceReplaced: { status: 401, detail: '账号已在其他设备登录，本设备已下线' },
  wrongPassword: { status: 401, detail: '账号或密码错误' },
  tooManyDevices: { status: 403, detail: '登录设备数量已达上限' },
  mainAccountOnly: { status: 403, detail: '只有主账号可以管理子账号' },
  usernameTaken: { status: 409, detail: '这个登录账号已被使用' },
  ticketTooLong: { status: 422, code: 'string_too_long', detail: '工单内容过长' },

  pointsShort: { status: 402, detail: '余额不足' },
  mainPointsShort: { status: 402, detail: '主账号余额不足' },
  limitReached: { status: 402, detail: '子账号额度不足' },
  canvasChanged: { status: 409, detail: '画布已更新' },
  requestIdTaken: { status: 409, code: 'REQUEST_ID_TAKEN', detail: '这个编号已经用于另一次提交' },
  quoteChanged: { status: 409, code: 'QUOTE_CHANGED', detail: '价格已更新，请重新确认' },
  omniParameters: { status: 400, code: 'OMNI_INVALID_PARAMETERS', detail: '视频参数不受支持' },
  protocolUnverified: { status: 409, code: 'TASK_PROTOCOL_UNVERIFIED', detail: '任务暂时不能受理' },
  posePrecheckRejected: { status: 409, code: 'POSE_PRECHECK_REJECTED', detail: '请求没有通过预先检查' },
  preparationNotReady: { status: 409, code: 'PREPARATION_NOT_READY', detail: '人偶还没有准备好' },

  unsupportedKind: { status: 400, detail: 'unsupported kind' },
  unsupportedFormat: { status: 415, detail: '文件格式不支持' },
  fileTooLarge: { status: 413, detail: '文件过大' },
  nothingStored: { status: 409, detail: '文件还没有收到' },
  assetUnknown: { status: 422, code: 'UPLOAD_REUPLOAD_REQUIRED', detail: '请重新选择素材' },
  storageFailed: { status: 500, detail: '存储暂时没有响应' },
} as const satisfies Record<string, { status: number; code?: string; detail: string }>;

export type RefusalName = keyof typeof refusals;

/** Thrown by a handler: the request is answered with a refusal, and `reason` goes to the log only. */
export class Refusal extends Error {
  readonly status: number;
  readonly body: Record<string, unknown>;

  constructor(name: RefusalName, reason?: string, more: Record<string, unknown> = {}) {
    const refusal: { status: number; code?: string; detail: string } = refusals[name];
    super(reason ?? name);
    this.status = refusal.status;
    this.body = {
      detail: refusal.detail,
      ...(refusal.code ? { error_code: refusal.code } : {}),
      ...more,
    };
  }
}
