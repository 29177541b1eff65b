import { Camera, Download, FolderOpen } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, recordsIn } from '../../../contracts/values/records';
import { askedRatio } from '../../tasks/cards/askedRatio';
import { type CardState, cardState, MADE_AGAIN, stateText } from '../../tasks/cards/cardState';
import { saveCard } from '../../tasks/cards/saveCardResults';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { useTasks } from '../../tasks/records/useTasks';
import { isMadeAgain } from '../../tasks/replay/canReplayTask';
import { SAVE_AGAIN_HINT } from '../../tasks/saving/saveResults';
import { picturesOf } from '../../tasks/saving/taskPictures';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { EmptyState } from '../../ui/EmptyState';
import { frameRatio } from '../../ui/frameRatio';
import { ImagePreviewDialog } from '../../ui/ImagePreviewDialog';
import { Picture } from '../../ui/Picture';
import { Ring } from '../../ui/Ring';
import { StatusLine } from '../../ui/StatusLine';
import { type Message, noMessage } from '../../ui/Tone';
import fields from '../layout/fields.module.css';
import styles from './BuyerShowHistoryList.module.css';
import { type BuyerShowPageKey, isBuyerShowV2Task } from './buyerShowTask';

const MAX_ENTRIES = 30;

const createdTime = ({ createdAt = '' }: GenerationTask): number => Date.parse(createdAt) || 0;
const newestFirst = (a: GenerationTask, b: GenerationTask): number =>
  createdTime(b) - createdTime(a) || (a.id < b.id ? -1 : 1);

function saveLegacyEntry(task: GenerationTask, images: string[]): Promise<Message> {
  if (images.length === 0) throw new UserRefusal('图片暂未就绪，系统将继续处理');
  const baseName = `buyer_history_${task.id.replace(/[^\w-]/g, '_')}`;
  return saveCard({ task, images, target: 'own folder', isPartial: false, baseName });
}

interface BuyerShowHistoryListProps {
  businessMode: BusinessMode;
  page: BuyerShowPageKey;
  busy: boolean;
  /** Saves a Vessa 3.5 task through the page's runner. */
  onSaveOriginal(task: GenerationTask, images: string[]): Promise<void>;
  renderComment?(task: GenerationTask): ReactNode;
}

/** The sets of one page, newest first. */
export function BuyerShowHistoryList(props: BuyerShowHistoryListProps) {
  const { businessMode, page, busy, onSaveOriginal, renderComment } = props;
  const tasks = useTasks((all) =>
    all.filter(isOfPage(page, businessMode)).sort(newestFirst).slice(0, MAX_ENTRIES),
  );
  const [savingId, setSavingId] = useState('');
  const [notice, setNotice] = useState(noMessage);
  const [preview, setPreview] = useState<{ images: string[]; index: number } | null>(null);
  const showFailure = (error: unknown) => setNotice(failureMessage(error));

  async function save(task: GenerationTask, images: string[]): Promise<void> {
    setSavingId(task.id);
    setNotice(noMessage);
    try {
      if (isBuyerShowV2Task(task)) await onSaveOriginal(task, images);
      else setNotice(await saveLegacyEntry(task, images));
    } catch (error) {
      showFailure(error);
    }
    setSavingId('');
  }

  if (tasks.length === 0) return <EmptyState alone icon={Camera} title="生成后可在这里查看和保存图片" />;
  return (
    <div className={styles.list}>
      <StatusLine message={notice} />
      {tasks.map((task) => {
        const images = picturesOf(task).slice(0, 4);
        const { outputDir } = task;
        const canSave = images.length > 0 || (isBuyerShowV2Task(task) && Boolean(task.taskId));
        const state = isMadeAgain(task, tasks) ? MADE_AGAIN : cardState(task);
        const hasNothing = images.length === 0 && (state.tone === 'error' || state === MADE_AGAIN);
        return (
          <article key={task.id} className={styles.entry} aria-label={task.title}>
            <div className={styles.set}>
              {page === 'buyer_show_batch' && <ProductCaption task={task} />}
              <BuyerShowTiles
                task={task}
                state={state}
                images={images}
                isNamed={page === 'buyer_show_batch'}
                onOpen={(index) => setPreview({ images, index })}
              />
              {!hasNothing && (
                <div className={styles.actions}>
                  <Button
                    look="quiet"
                    size="small"
                    icon={Download}
                    disabled={busy || savingId !== '' || !canSave}
                    busy={savingId === task.id}
                    busyText="保存中…"
                    tooltip={state.step === 'done' ? SAVE_AGAIN_HINT : undefined}
                    onClick={() => save(task, images)}
                  >
                    保存图片
                  </Button>
                  {outputDir && (
                    <Button
                      look="quiet"
                      size="small"
                      icon={FolderOpen}
                      onClick={() => orvanta.openPath(outputDir).catch(showFailure)}
                    >
                      打开目录
                    </Button>
                  )}
                  {images.length > 0 && (
                    <span className={fields.note} title="原请求生成一张母图后切成四张，没有逐张独立参数">
                      母图切片缺少逐张原参数，无法单张重做
                    </span>
                  )}
                </div>
              )}
            </div>
            {renderComment?.(task)}
          </article>
        );
      })}
      {preview && (
        <ImagePreviewDialog
          label="买家秀图片预览"
          title="买家秀"
          closeLabel="关闭买家秀预览"
          imageText={(index) => `买家秀第 ${index + 1} 张`}
          images={preview.images}
          index={preview.index}
          onIndexChange={(index) => setPreview({ ...preview, index })}
          onClose={() => setPreview(null)}
        />
      )}
    </div>
  );
}

/** Says whose pictures they are. */
function ProductCaption({ task: { title, regenerateRequest } }: { task: GenerationTask }) {
  const { product } = asPlainObject(asPlainObject(regenerateRequest?.payload).reference_roles);
  const [photo] = recordsIn(product);
  return (
    <div className={styles.caption}>
      <Picture src={recordText(photo, ['url'])} alt="" icon={Camera} ratio="1" lazy />
      <b>{title}</b>
    </div>
  );
}

interface BuyerShowTilesProps {
  task: GenerationTask;
  state: CardState;
  images: readonly string[];
  /** The product's name stands above. */
  isNamed: boolean;
  onOpen(index: number): void;
}

function BuyerShowTiles({ task, state, images, isNamed, onOpen }: BuyerShowTilesProps) {
  const { step, tone, reason } = state;
  const ratio = String(frameRatio(askedRatio(task) ?? 3 / 4));
  const isWorking = tone === 'working';
  const isOrdinary = step === 'done' || step === 'running';
  return (
    <>
      {(images.length > 0 || isWorking) && (
        <div className={styles.tiles}>
          {[0, 1, 2, 3].map((index) => (
            <button
              key={index}
              type="button"
              aria-label={`查看买家秀第 ${index + 1} 张`}
              disabled={!images[index]}
              onClick={() => onOpen(index)}
            >
              <Picture
                src={images[index]}
                alt={`买家秀 ${index + 1}`}
                ratio={ratio}
                lazy
                className={classNames(isWorking && styles.working)}
              >
                {isWorking && !images[index] && <Ring />}
              </Picture>
            </button>
          ))}
        </div>
      )}
      {!isOrdinary && (
        <StatusLine
          message={{
            text: isNamed ? stateText(state) : `${task.title} · ${stateText(state)}`,
            tone,
            reason,
            isAnnounced: true,
          }}
        />
      )}
    </>
  );
}
