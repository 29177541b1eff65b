import type { PageKey } from '../../../contracts/values/pages';

export interface ManualSection {
  title: string;
  lines: readonly string[];
  /** The pages that it describes. */
  pages: readonly PageKey[];
  image: string;
}

/** The chapters of the manual. Their numbers are those that support refers to. */
export const manualSections: readonly [ManualSection, ...ManualSection[]] = [
  {
    title: '1. 登录与账号',
    lines: [
      '使用手机号或账号名登录，勾选“记住密码”后下次自动填好。',
      '注册、找回和修改密码都在浏览器的账号网页中完成，完成后回到客户端重新登录。',
      '顶栏显示当前登录的账号名称；子账号显示自己的名称，点数来自主账号。',
    ],
    pages: [],
    image: 'manual/samples/main_result_1.png',
  },
  {
    title: '2. 四图生成',
    lines: [
      '四张主图在“商品套图”中完成：先把套图类型切换到“主图套图”，再上传商品图，点“分析商品图”；每张图的提示词都可以修改，确认后点“生成套图”。',
      '生成后逐张查看，不满意的一张可以单独重新生成。“详情页套图”生成的是详情页图片，不是主图。',
      '“生成套图”旁显示的是预计点数，仅供确认；分析和生成的最终扣点都以服务端结算为准。',
    ],
    pages: ['ecommerce_set_designer', 'product_package'],
    image: 'manual/screenshots/03_product_main.png',
  },
  {
    title: '3. 白底图与图片生成',
    lines: [
      '白底图用于生成纯白背景、主体居中的商品图。',
      '图片生成可上传参考图或直接描述画面，一次生成多张。',
      '每个工作区只显示自己的素材和模板，互不影响。',
    ],
    pages: ['white', 'multi_image'],
    image: 'manual/screenshots/05_white_factory.png',
  },
  {
    title: '4. 视频生成',
    lines: [
      '上传参考图，为每条视频写一段脚本，说明主题、动作和镜头。',
      '模型、画面比例、分辨率和时长从列表中选择。',
      '生成后自动保存到输出目录，也可以在历史记录中直接播放。',
    ],
    pages: ['videoBatch'],
    image: 'manual/samples/poster_result.png',
  },
  {
    title: '6. 批量任务',
    lines: [
      '批量任务把素材和模板组合成多条线路，同时生成几条，其余排队。',
      '详情页任务每条线路默认输出 9 张，买家秀任务每件商品输出 4 张。',
      '任务进行时请保持客户端打开，结果会自动保存到输出目录。',
    ],
    pages: ['batch', 'buyer_show_batch'],
    image: 'manual/screenshots/06_batch_task.png',
  },
  {
    title: '7. 模板库',
    lines: [
      '模板保存提示词和生成设置，不保存上传的图片和密码。',
      '国内与跨境模板分开显示，只能用在对应的工作区。',
      '套用模板后仍会由服务端校验，以提交时的结果为准。',
    ],
    pages: ['templates'],
    image: 'manual/screenshots/07_template_library.png',
  },
  {
    title: '8. 历史结果与消耗日志',
    lines: [
      '图片和视频生成后自动保存到输出目录，每个功能一个文件夹；“数字人口播”和“创作画布”的结果不会自动保存，请在页面中下载。',
      '扣点规则：按钮旁有价格的，点击前就能看到；没有价格的，按实际结算扣点。“账号点数”列出最近的扣点，全部记录在“历史记录”中；失败的部分不扣点，或自动退回。',
      '历史结果记录每次生成的状态、图片和输出目录，可重新保存。内部参数不会显示给普通用户；需要排查时请提交工单。',
    ],
    pages: ['history', 'points'],
    image: 'manual/screenshots/08_history_results.png',
  },
];
