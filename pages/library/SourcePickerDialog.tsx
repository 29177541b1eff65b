import { ArrowLeft, ChevronRight, FolderOpen, type LucideIcon, MonitorUp } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../ui/Button';
import { Dialog } from '../ui/Dialog';
import { Ring } from '../ui/Ring';
import { StatusLine } from '../ui/StatusLine';
import { PickerEntries } from './PickerEntries';
import styles from './SourcePickerDialog.module.css';
import { type LibraryPickOptions, useLibraryPick } from './useLibraryPick';

interface StepWords {
  title: string;
  description?: string;
  /** One sentence at the foot. */
  guidance?: string;
}

interface SourcePickerDialogProps extends LibraryPickOptions {
  label: string;
  closeLabel: string;
  /** Texts of the first step, in which the user chooses the source. */
  source: StepWords;
  library: StepWords;
  /** What is chosen, and how it is counted: "图片" and "张图片". */
  noun: string;
  counted: string;
  onComputer: () => void;
}

/** Asks where something comes from: a file of the computer, or entries of the local library. */
export function SourcePickerDialog(props: SourcePickerDialogProps) {
  const { multiple, maxSelections, noun, counted, onClose } = props;
  const [step, setStep] = useState<'source' | 'library'>('source');
  const pick = useLibraryPick(props);
  const { title, description, guidance } = props[step];

  const footer = (
    <div className={styles.foot}>
      {step === 'library' && multiple && (
        <div className={styles.confirm}>
          <span aria-live="polite">
            已选 {pick.selected.length} 张{maxSelections !== undefined && ` · 本次最多 ${maxSelections} 张`}
          </span>
          <Button
            look="strong"
            disabled={
              pick.selected.length === 0 || pick.selected.length > (maxSelections ?? Number.POSITIVE_INFINITY)
            }
            busy={pick.reading !== undefined}
            busyText="读取中…"
            onClick={pick.confirm}
          >
            确认选择
          </Button>
        </div>
      )}
      {guidance && <p className={styles.guidance}>{guidance}</p>}
    </div>
  );

  return (
    <Dialog
      title={title}
      label={props.label}
      description={description}
      closeLabel={props.closeLabel}
      footer={footer}
      holdsInput={pick.selected.length > 0}
      onClose={onClose}
    >
      {step === 'source' ? (
        <div className={styles.sources}>
          <Source
            icon={MonitorUp}
            name="从电脑上传"
            line={`选择电脑中的${noun}`}
            onClick={() => {
              props.onComputer();
              onClose();
            }}
          />
          <Source
            icon={FolderOpen}
            name="从本地资产库选择"
            line={`复用已保存的${noun}`}
            onClick={() => {
              setStep('library');
              void pick.list();
            }}
          />
        </div>
      ) : (
        <>
          <div className={styles.toolbar}>
            <span>{!pick.listing && (pick.total > 0 || !pick.error) && `${pick.total} ${counted}`}</span>
            <Button
              look="quiet"
              size="small"
              icon={ArrowLeft}
              onClick={() => {
                setStep('source');
                pick.reset();
              }}
            >
              返回来源选择
            </Button>
          </div>
          {pick.listing ? (
            <p className={styles.state} role="status">
              <Ring />
              正在读取资产库…
            </p>
          ) : pick.total === 0 ? (
            !pick.error && <p className={styles.state}>资产库里还没有{noun}</p>
          ) : (
            <PickerEntries pick={pick} multiple={multiple} />
          )}
        </>
      )}
      <StatusLine message={pick.error} tone="error" className={styles.error} />
    </Dialog>
  );
}

function Source(props: { icon: LucideIcon; name: string; line: string; onClick: () => void }) {
  const { icon: Icon, name, line, onClick } = props;
  return (
    <button type="button" className={styles.source} aria-label={name} onClick={onClick}>
      <Icon aria-hidden />
      <span>
        <b>{name}</b>
        <small>{line}</small>
      </span>
      <ChevronRight className={styles.onward} aria-hidden />
    </button>
  );
}
