import { renderToStaticMarkup } from 'react-dom/server';
import { expect, it } from 'vitest';
import { RechargeContext, RechargeLink } from './RechargeLink';

it.each([
  ['主账号余额不足，请充值后再试', true],
  ['额度不足或扣点校验未通过', true],
  ['点数不足，请充值后重试', true],
  ['积分不足，请充值或续费后重试。', true],
  ['子账号额度不足，请联系主账号调整额度', false],
  ['生成服务暂时不可用，请稍后重试', false],
])('"%s" leads to the recharge page: %s', (message, isLinked) => {
  const page = (
    <RechargeContext value={{ label: '去充值', open() {} }}>
      <RechargeLink message={message} />
    </RechargeContext>
  );
  expect(renderToStaticMarkup(page).includes('去充值')).toBe(isLinked);
});
