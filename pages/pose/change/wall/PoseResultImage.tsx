/*
 * Shows one generated picture, from the saved file if there is one and otherwise from an address
 * that the service hands out. The exported component only picks a key, and `ResolvedImage` does
 * the work: its effect waits for the frame to come near the viewport, asks for the address and
 * stores it or an error. When the picture fails to load, `fail` changes `missingFile` or
 * `failedUrl`, which are what the effect depends on, so it runs again with a new observer. A
 * second failing address ends in an error text.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { isTransientRequestError } from '../../../../contracts/errors/unknownOutcome';
import type { PoseSubTask } from '../../../../contracts/pose/PoseTask';
import { makeScopeGuard } from '../../../base/makeScopeGuard';
import { retryWhile } from '../../../base/retryWhile';
import { TaskStatusGlyph } from '../../../tasks/cards/TaskStatusGlyph';
import { removeIfTooLarge } from '../../../ui/isTooLarge';
import { type PoseResultApi, resolvePoseResultUrl } from '../results/resolvePoseResultUrl';
import { poseErrorText } from '../submit/poseErrors';
import styles from './PoseResultsWall.module.css';

interface PoseResultImageProps {
  api: PoseResultApi;
  mainTaskId: string;
  item: PoseSubTask;
  /** The saved file, shown without asking the service. */
  savedPicture?: string;
  alt: string;
  /** Makes the picture a button. */
  preview?: { label: string; disabled: boolean; open(): void };
}

/** A generic address is signed anew at each query and still names the same picture, so it is not in the key. */
export const PoseResultImage = (props: PoseResultImageProps) => {
  // A change in one of these remounts `ResolvedImage`, so an address, an error or a used-up second
  // try doesn't carry over to the next attempt.
  const { subTaskId, attemptCount, resultAccessPath } = props.item;
  return (
    <ResolvedImage key={[props.mainTaskId, subTaskId, attemptCount, resultAccessPath].join()} {...props} />
  );
};

const TOO_LARGE = '图片尺寸过大，无法预览。';
const EXPIRED = '图片访问已失效，请重新打开任务刷新。';

/**
 * Asks for an address once the picture comes near the viewport, again after an outage, and once more when that address
 * fails.
 */
function ResolvedImage({ api, mainTaskId, item, savedPicture = '', alt, preview }: PoseResultImageProps) {
  const frame = useRef<HTMLDivElement>(null);
  const [{ url, error }, setImage] = useState<{ url?: string; error?: string }>({});
  // The first address that didn't load, or '' while there is none. It also marks that the one
  // extra query has been spent.
  const [failedUrl, setFailedUrl] = useState('');
  const [missingFile, setMissingFile] = useState('');
  // Remembers which file failed, not merely that one did, so a different saved picture is still
  // tried.
  const file = savedPicture === missingFile ? '' : savedPicture;
  // Reads the latest props without making them dependencies of the effect. Polling may replace the
  // `item` object, and that alone must not start another query.
  const resolve = useEffectEvent(() => resolvePoseResultUrl(api, mainTaskId, item));

  useEffect(() => {
    if (file) return;
    // Cleared on cleanup, so that an answer arriving after an unmount or for a superseded run
    // isn't put into state.
    let isWanted = true;
    const isCurrent = makeScopeGuard(undefined, () => isWanted);
    const load = async () => {
      const fresh = await retryWhile(
        isCurrent,
        () => resolve(),
        (failure) => {
          // The error is shown before the retry is decided, so the user sees it during an outage
          // as well. A failure that isn't transient ends the loop with this text in place.
          setImage({ error: poseErrorText(failure) });
          return isTransientRequestError(failure);
        },
      );
      // An address equal to the failed one would just fail again. If A failed and the service
      // returns A, the result counts as expired; if it returns B, B is shown.
      if (fresh !== undefined) setImage(fresh === failedUrl ? { error: EXPIRED } : { url: fresh });
    };
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        // Disconnecting before the load keeps further scrolling from starting a second query in
        // the same run.
        observer.disconnect();
        void load();
      },
      { root: frame.current?.closest('[data-scroller]'), rootMargin: '400px' },
    );
    if (frame.current) observer.observe(frame.current);
    return () => {
      isWanted = false;
      observer.disconnect();
    };
  }, [failedUrl, file]);

  const shown = file || url;
  // A broken saved file clears `file`, and the effect then asks the service. For a first failing
  // address A, the image is emptied and `failedUrl` becomes A, which triggers the extra query. If
  // its answer B fails too, the error is set and `failedUrl` stays A, so the effect doesn't run a
  // third time.
  const fail = () => {
    if (file) return setMissingFile(file);
    setImage(failedUrl ? { error: EXPIRED } : {});
    setFailedUrl(failedUrl || (url ?? ''));
  };

  return (
    <div ref={frame} className={styles.result}>
      {shown ? (
        <img
          src={shown}
          alt={alt}
          decoding="async"
          draggable={false}
          onError={fail}
          onLoad={({ currentTarget }) =>
            void removeIfTooLarge(currentTarget, () =>
              file ? setMissingFile(file) : setImage({ error: TOO_LARGE }),
            )
          }
        />
      ) : (
        <TaskStatusGlyph failed={Boolean(error)} pendingLabel={error ?? '正在获取图片访问地址…'} />
      )}
      {shown && preview && (
        <button type="button" aria-label={preview.label} disabled={preview.disabled} onClick={preview.open} />
      )}
    </div>
  );
}
