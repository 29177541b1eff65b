import { formatExactPoints, pointsLabel } from '../../../contracts/values/points';
import { type AccountSession, imageRemainingBalance, videoRemainingBalance } from '../../api/AccountSession';
import styles from './BottomUsageBar.module.css';

/** The status bar. */
export function BottomUsageBar({ session }: { session: AccountSession }) {
  return (
    <footer className={styles.bar}>
      <span>消耗情况</span>
      <span>
        图片余额：<b>{pointsLabel(imageRemainingBalance(session))}</b>
      </span>
      <span>
        视频余额：<b>{pointsLabel(videoRemainingBalance(session))}</b>
      </span>
      <span>
        今日已用：<b>{formatExactPoints(session.today_used)} 点</b>
      </span>
    </footer>
  );
}
