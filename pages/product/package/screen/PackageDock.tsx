import { PaidButton } from '../../../forms/price/PaidButton';
import { StatusLine } from '../../../ui/StatusLine';
import type { ProductPackage } from '../useProductPackage';
import styles from './PackageDock.module.css';

/** How the run stands, and the button with its price. They stay in view while the steps and the results scroll. */
export function PackageDock({ page, isNext }: { page: ProductPackage; isNext: boolean }) {
  const { next, message } = page;
  const asksUser = message.tone === 'warning' || message.tone === 'error';
  const remarks = [message.text, page.isBusy ? '' : next.note];
  return (
    <div className={styles.dock}>
      <StatusLine message={page.status} />
      <PaidButton
        label={next.isContinued ? '继续生成' : '开始生成'}
        price={page.price}
        offer={page.offer}
        message={asksUser ? message : { ...message, text: remarks.filter(Boolean).join('；') }}
        missing={page.missing}
        disabled={(page.isV2 && page.v2Obstacle) || next.obstacle}
        busy={page.isBusy}
        busyText="处理中"
        look={isNext ? undefined : 'plain'}
        onPress={page.start}
      />
    </div>
  );
}
