import { batchNav, crossNav, domesticNav, toolboxNav } from '../../../contracts/values/pages';
import { Checkbox } from '../../ui/Checkbox';
import styles from './AgentAccessPage.module.css';
import { type AgentAccessFeature, isLocalFeature } from './accessCapabilities';
import type { AccessState, AgentAccess } from './createAgentAccess';

const featureSectionTitle = (feature: AgentAccessFeature): string =>
  [domesticNav, crossNav, batchNav, toolboxNav]
    .flat()
    .find(({ items }) => items.some(({ key }) => key === feature.key))?.title ?? '其他功能';

function hint(feature: AgentAccessFeature): string {
  if (!feature.enabled) return feature.reason || '当前不可用';
  return isLocalFeature(feature) ? '涉及本机操作时需保持软件在线' : '可直接调用';
}

export function FeatureChoices({ access, state }: { access: AgentAccess; state: AccessState }) {
  if (state.loading) return <p className={styles.note}>正在读取可连接的功能…</p>;
  if (!state.capabilities?.available) return <p className={styles.note}>连接服务暂不可用，请刷新后重试。</p>;
  const { features } = state.capabilities;
  return [...new Set(features.map(featureSectionTitle))].map((title) => (
    <div key={title} className={styles.section}>
      <h3 className={styles.note}>{title}</h3>
      <div className={styles.cards}>
        {features
          .filter((feature) => featureSectionTitle(feature) === title)
          .map((feature) => (
            <Checkbox
              key={feature.key}
              disabled={!feature.enabled}
              checked={state.scopes.includes(feature.key)}
              onChange={(isOn) => access.toggle('scopes', feature.key, isOn)}
            >
              <span>
                {feature.name}
                <small className={styles.note}>{hint(feature)}</small>
              </span>
            </Checkbox>
          ))}
      </div>
    </div>
  ));
}
