import { Image, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useShown } from '../../base/shown';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { removeIfTooLarge } from '../../ui/isTooLarge';
import { useBrokenPicture } from '../../ui/useBrokenPicture';
import { useHandler } from '../../ui/useHandler';
import { formatCollectorTime } from '../records/collectorTime';
import { firstOnListLabel, type HotProduct } from '../records/HotProduct';
import { displayNumberRange, displayPriceRange } from '../records/numberRanges';
import styles from './HotProductDrawer.module.css';
import { httpUrlOrEmpty } from './httpUrlOrEmpty';

/** Not modal: the list stays usable beside it. */
export function HotProductDrawer({ product, onClose }: { product: HotProduct; onClose: () => void }) {
  const panel = useRef<HTMLDivElement>(null);
  const opener = useRef<Element | null>(null);
  const [brokenUrl, setBrokenUrl] = useBrokenPicture();
  const imageUrl = httpUrlOrEmpty(product.imageUrl);
  const fields = {
    排名: product.rank,
    店铺: product.shopName,
    价格带: displayPriceRange(product.priceRange),
    销量区间: displayNumberRange(product.salesRange),
    成交金额: displayNumberRange(product.gmvRange),
    转化率: product.conversionRate,
    类目: product.category,
    榜单: product.rankType,
    首次上榜: firstOnListLabel(product.firstOnList),
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: each product is opened by another button
  useEffect(() => {
    if (document.activeElement !== panel.current) opener.current = document.activeElement;
    panel.current?.focus();
  }, [product]);
  const close = () => {
    if (opener.current instanceof HTMLElement) opener.current.focus();
    onClose();
  };

  const isShown = useShown();
  const closeByKey = useHandler((event: KeyboardEvent) => {
    // Menus and questions close first, and so does the list of an input method.
    if (event.key === 'Escape' && !event.defaultPrevented && !event.isComposing) close();
  });
  useEffect(() => {
    if (!isShown) return;
    addEventListener('keydown', closeByKey);
    return () => removeEventListener('keydown', closeByKey);
  }, [isShown, closeByKey]);

  return (
    <div ref={panel} role="dialog" aria-label="商品详情" tabIndex={-1} className={styles.drawer}>
      <div className={styles.head}>
        <div>
          <h2>商品详情</h2>
          <p>{formatCollectorTime(product.capturedAt)}</p>
        </div>
        <IconButton icon={X} size="small" label="关闭" onClick={close} />
      </div>
      <div className={styles.body}>
        <div className={styles.picture}>
          {imageUrl && imageUrl !== brokenUrl ? (
            <img
              key={imageUrl}
              src={imageUrl}
              alt={product.title || '商品图'}
              referrerPolicy="no-referrer"
              onError={() => setBrokenUrl(imageUrl)}
              onLoad={({ currentTarget }) =>
                void removeIfTooLarge(currentTarget, () => setBrokenUrl(imageUrl))
              }
            />
          ) : (
            <Image aria-hidden />
          )}
        </div>
        <h3>{product.title || '未命名商品'}</h3>
        <dl>
          {Object.entries(fields).map(([label, value]) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value || '-'}</dd>
            </div>
          ))}
        </dl>
      </div>
      <div className={styles.foot}>
        {['生成主图', '生成详情页', '生成买家秀', '生成图文'].map((label) => (
          <Button key={label} disabled="该功能待开放">
            {label}
          </Button>
        ))}
      </div>
    </div>
  );
}
