import { formatExactPoints, pointsLabel } from '../../contracts/values/points';
import { type AccountSession, imageRemainingBalance, videoRemainingBalance } from '../api/AccountSession';
import type { Fact } from './FactGrid';

export const balanceFacts = (session: AccountSession): Fact[] => [
  { label: '图片余额', value: pointsLabel(imageRemainingBalance(session)), large: true },
  { label: '视频余额', value: pointsLabel(videoRemainingBalance(session)), large: true },
];

export const usedTodayFact = (session: AccountSession): Fact => ({
  label: '今日已用',
  value: `${formatExactPoints(session.today_used)} 点`,
});
