import { CirclePlay } from 'lucide-react';
import { useState } from 'react';
import type { PageKey } from '../../../contracts/values/pages';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import styles from './TutorialVideoButton.module.css';
import { tutorialForPage } from './tutorialForPage';

/** Nothing for a page without a tutorial. */
export function TutorialVideoButton({ page }: { page: PageKey }) {
  const [open, setOpen] = useState(false);
  const tutorial = tutorialForPage(page);
  if (!tutorial) return null;
  return (
    <>
      <Button size="small" icon={CirclePlay} className={styles.button} onClick={() => setOpen(true)}>
        使用教程
      </Button>
      {open && (
        <Dialog
          title={tutorial.title}
          description="教程视频可直接播放，按 Esc 或关闭按钮退出。"
          closeLabel="关闭使用教程"
          width={900}
          onClose={() => setOpen(false)}
        >
          <video className={styles.player} src={tutorial.src} preload="metadata" controls muted />
        </Dialog>
      )}
    </>
  );
}
