import { firstFieldText, firstPresentValue, recordText } from '../../../contracts/values/fieldText';
import { parseLooseBoolean } from '../../../contracts/values/parseLooseBoolean';
import type { Wallet } from '../../../contracts/values/points';
import { asPlainObject, type PlainRecord, recordsIn } from '../../../contracts/values/records';
import { walletTypeOf } from '../../api/AccountSession';
import { nestedRecord } from '../../api/taskReply';
import { parseRechargePayment, type RechargePayment } from './parseRechargePayment';

export interface RechargePackage extends RechargePayment {
  packageId: string;
  /** Undefined for an unknown wallet; such a package is never shown. */
  walletType: Wallet | undefined;
  displayName: string;
  subtitleText: string;
  amountText: string;
  /** With its unit. */
  pointsText: string;
  validityText: string;
  badgeText: string;
  bonusText: string;
  recommendFlag: boolean;
  primaryFlag: boolean;
  canPurchaseFlag: boolean;
  unavailableText: string;
  packageTypeText: string;
  endAtText: string;
  limitPerUserText: string;
}

export interface RechargePackageGroup {
  groupId: string;
  groupName: string;
  packages: RechargePackage[];
}

export interface RechargeNotices {
  rechargeNotice: string;
  supportQq: string;
  supportWechat: string;
}

const withUnitSuffix = (text: string, unit: string): string =>
  text && !text.includes(unit) ? `${text} ${unit}` : text;

function readPackage(record: PlainRecord): RechargePackage {
  const text = (...names: string[]) => firstFieldText(record, names);
  const flag = (fallback: boolean, ...names: string[]) =>
    parseLooseBoolean(firstPresentValue(record, names), fallback);
  const packageId = text('package_id', 'packageId', 'id');
  const isOnSale = flag(true, 'enabled') && flag(true, 'can_purchase', 'canPurchase');
  return {
    packageId,
    walletType: walletTypeOf(record.wallet_type),
    displayName: text('name', 'title', 'label') || '未命名套餐',
    subtitleText: text('subtitle', 'description', 'summary'),
    amountText: text('amount', 'price', 'amount_label', 'amountLabel', 'price_label', 'priceLabel'),
    pointsText: withUnitSuffix(
      text('points', 'point', 'request_count', 'requestCount', 'points_label', 'pointsLabel'),
      '点',
    ),
    validityText:
      text('validity_label', 'validityLabel', 'valid_period_label', 'validPeriodLabel') ||
      withUnitSuffix(text('valid_days', 'validDays', 'validity_days', 'validityDays'), '天'),
    badgeText: text('badge', 'tag', 'label_badge', 'labelBadge'),
    bonusText: text('bonus_label', 'bonusLabel'),
    recommendFlag: flag(false, 'recommend', 'recommended'),
    primaryFlag: flag(false, 'primary', 'is_primary', 'isPrimary'),
    canPurchaseFlag: packageId !== '' && isOnSale,
    unavailableText:
      text('unavailable_reason', 'unavailableReason', 'disabled_reason', 'disabledReason', 'reason') ||
      (isOnSale ? '' : '该套餐暂不可购买'),
    packageTypeText: text('package_type', 'packageType', 'type'),
    endAtText: text('end_at', 'endAt', 'expire_at', 'expireAt'),
    limitPerUserText: text('limit_per_user', 'limitPerUser'),
    ...parseRechargePayment(record),
  };
}

/** Reads the non-empty records of a list, ordered by their sort order, else by their position. */
function readSorted<Item>(list: unknown, read: (record: PlainRecord, position: number) => Item): Item[] {
  return recordsIn(list)
    .filter((record) => Object.keys(record).length > 0)
    .map((record, position) => {
      const order = Number(record.sort_order ?? record.sortOrder ?? position);
      return { item: read(record, position), sortOrder: Number.isFinite(order) ? order : position };
    })
    .sort((a, b) => a.sortOrder - b.sortOrder)
    .map(({ item }) => item);
}

export function parseRechargePackages(reply: unknown): RechargePackageGroup[] {
  const { groups } = asPlainObject(reply);
  return readSorted(
    Array.isArray(groups) ? groups : nestedRecord(reply, 'data').groups,
    (group, position) => ({
      groupId: firstFieldText(group, ['group_id', 'groupId', 'id']) || `group_${position}`,
      groupName: firstFieldText(group, ['group_name', 'groupName', 'name', 'title']) || '未分组套餐',
      packages: readSorted(group.packages, readPackage),
    }),
  );
}

export function parseRechargeNotices(reply: unknown): RechargeNotices {
  const fields = { ...nestedRecord(reply, 'data'), ...asPlainObject(reply) };
  return {
    rechargeNotice: recordText(fields, ['recharge_notice', 'rechargeNotice']),
    supportQq: recordText(fields, ['support_qq', 'supportQq']),
    supportWechat: recordText(fields, ['support_wechat', 'supportWechat']),
  };
}
