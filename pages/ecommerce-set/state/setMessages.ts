export const SET_RUNNING_MESSAGE = '这份套图任务正在处理，结果会自动更新';
export const SET_NOT_OFFERED_MESSAGE = '当前模型尚未开放所选套图数量或比例，请调整后重试';
export const STALE_ANALYSIS_MESSAGE = '分析结果已过期';
export const STALE_ANALYSIS_HINT = `${STALE_ANALYSIS_MESSAGE}：要用现有提示词，请点击“改为手动输入”；重新分析会替换它们`;
export const DRAFT_RESTORED_MESSAGE = '已恢复本地提示词草稿，请重新上传商品图后生成';
