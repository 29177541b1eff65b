/*
 * Keeps the recharge offers as a catalogue of groups and gives each service state its own working
 * copy. `offer` fills in the fields that the packages share, `offersOf` clones the catalogue so
 * that a change to one state's offers leaves the constant untouched, and `findOffer` looks a
 * package up in that clone.
 */
import type { ServiceState } from '../state/ServiceState';
import { subjectState } from '../state/subjectState';

interface Offer {
  [field: string]: unknown;
  package_id: string;
  can_purchase: boolean;
  amount: string;
}

/**
 * `more` is spread last, so it can override a default: `image_trial` passes `can_purchase: false`,
 * which replaces the `true` set here. The wallet follows from the id's prefix, and `amount` is
 * display text, so 9.9 becomes `¥9.9`.
 */
const offer = (
  id: string,
  name: string,
  yuan: number,
  points: number,
  days: number,
  more: Record<string, unknown>,
): Offer => ({
  package_id: id,
  wallet_type: id.startsWith('video') ? 'video' : 'image',
  name,
  amount: `¥${yuan}`,
  points,
  valid_days: days,
  enabled: true,
  can_purchase: true,
  ...more,
});

const packageGroups = [
  {
    group_id: 'regular',
    group_name: '常用套餐',
    packages: [
      offer('image_starter', '入门包', 49, 300, 30, { subtitle: '偶尔上新，先把主图和白底图做起来。' }),
      offer('image_standard', '标准包', 199, 1400, 90, {
        subtitle: '适合每周上新的店铺，主图、详情页和买家秀都够用。',
        primary: true,
      }),
      offer('image_season', '旺季包', 499, 3600, 180, {
        subtitle: '大促前集中备图，批量生成整店素材。',
        bonus_label: '赠送 600 点',
      }),
      offer('video_starter', '视频入门包', 99, 200, 60, { subtitle: '先给主推商品做几条短视频。' }),
      offer('video_standard', '视频标准包', 399, 900, 180, {
        subtitle: '每周都有新视频要发的店铺。',
        recommend: true,
      }),
    ],
  },
  {
    group_id: 'teams',
    group_name: '团队与活动',
    packages: [
      offer('image_team', '团队年包', 1599, 13000, 365, {
        subtitle: '多个子账号共用，全年按需生成图片、文字脚本和素材。',
        recommend: true,
      }),
      offer('image_festival', '年货节加量包', 99, 800, 60, {
        subtitle: '活动期间加量，到账后即可使用。',
        bonus_label: '赠送 200 点',
        package_type: 'temporary',
        end_at: '2027-01-20',
        limit_per_user: 2,
      }),
      offer('image_trial', '新客体验包', 9.9, 80, 7, {
        subtitle: '首次充值专享，体验全部图片功能。',
        limit_per_user: 1,
        can_purchase: false,
        unavailable_reason: '已达到限购次数',
      }),
    ],
  },
];

/** The offers of one run of the service, which `PATCH /packages/ID` changes. */
export const offersOf = subjectState(() => structuredClone(packageGroups));

/**
 * Returns the entry itself and not a copy, so a change made to it also shows in the package list.
 * An unknown id gives undefined.
 */
export const findOffer = (state: ServiceState, packageId: string): Offer | undefined =>
  offersOf(state)
    .flatMap(({ packages }) => packages)
    .find((entry) => entry.package_id === packageId);
