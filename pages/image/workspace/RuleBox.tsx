import type { PageKey } from '../../../contracts/values/pages';
import styles from './WorkspacePanels.module.css';

const RULES: { readonly [page in PageKey]?: readonly string[] } = {
  product: ['一次生成四张主图方案。', '每张主图方案可填写不同提示词。', '结果生成后进入本地调整确认。'],
  detail: ['一次生成 9 张详情页方案。', '每张详情页方案可填写不同提示词。', '结果生成后进入本地调整确认。'],
  buyer_show: ['商品图必填，买家秀参考图选填。', '一次生成 4 张买家秀方案。', '生成真实用户手机随手拍风格。'],
  video: ['参考图可多选。', '选择视频模型和画面比例。', '不指定生成时长，结果可在本地预览。'],
};

const OTHER_RULES = ['当前工作区只显示相关素材和参数。', '生成结果需要确认后保存。'];

export function RuleBox({ page }: { page: PageKey }) {
  return (
    <div className={styles.rules}>
      <h3>工作区规则</h3>
      <ul>
        {(RULES[page] ?? OTHER_RULES).map((rule) => (
          <li key={rule}>{rule}</li>
        ))}
      </ul>
    </div>
  );
}
