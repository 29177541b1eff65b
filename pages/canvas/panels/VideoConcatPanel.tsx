import { ArrowDown, ArrowUp, Plus, Trash2 } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { notePress } from '../../base/pressSeries';
import { useSelector } from '../../base/useSelector';
import { settledPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { onFirstClick } from '../../ui/onFirstClick';
import { StatusLine } from '../../ui/StatusLine';
import { useEditor } from '../editor/useEditor';
import {
  type ConcatClip,
  MAX_CLIPS,
  MIN_CLIPS,
  usableConcatVideos,
  videoSeconds,
} from '../video/concatParams';
import type { VideoConcat } from '../video/VideoConcat';
import { FloatingPanel } from './FloatingPanel';
import styles from './videoPanels.module.css';

interface Row {
  key: number;
  source: string;
  start: string;
  end: string;
}

const UNPARSABLE = 'invalid-number';
const parse = (text: string): number | undefined => (text === '' ? undefined : Number(text));

const toRow = (clip: ConcatClip, key: number): Row => ({
  key,
  source: clip.source_node_id,
  start: String(clip.start_seconds ?? ''),
  end: String(clip.end_seconds ?? ''),
});

export function VideoConcatPanel({ onClose }: { onClose(): void }) {
  const concat = useSelector(useEditor().concats, (state) => state.concat);
  return (
    <FloatingPanel title="视频拼接" closeLabel="关闭视频拼接" className={styles.panel} onClose={onClose}>
      <ConcatForm key={concat.id} concat={concat} />
    </FloatingPanel>
  );
}

function ConcatForm({ concat }: { concat: VideoConcat }) {
  const { nodes, loading, offer } = useSelector(useEditor().document, (state) => ({
    nodes: state.nodes,
    loading: state.loading,
    offer: state.models?.derivatives?.actions?.video_concat,
    // Read by `recoveryOnly`.
    recoveryNodeIds: state.recoveryNodeIds,
  }));
  const { busy, error, notice } = useSelector(concat.store);
  const { initialParams, recoveryOnly } = concat;
  const videos = usableConcatVideos(nodes);
  const clipOf = (index: number) => ({ source_node_id: (videos[index] ?? videos[0])?.id ?? '' });
  const [rows, setRows] = useState(() => (initialParams?.clips ?? [clipOf(0), clipOf(1)]).map(toRow));
  const [transition, setTransition] = useState(String(initialParams?.transition_seconds ?? ''));
  const isAvailable = offer?.available === true;

  function submit(): void {
    const clips = rows.map(({ source, start, end }) => ({
      source_node_id: source,
      start_seconds: parse(start),
      end_seconds: parse(end),
    }));
    void concat.submit({ clips, transition_seconds: parse(transition) });
  }

  const clearMessages = () => concat.store.setState({ error: '', notice: '' });

  function changeRows(next: Row[]): void {
    setRows(next);
    clearMessages();
  }

  const swap = (first: number) =>
    changeRows(rows.toSpliced(first, 2, ...rows.slice(first, first + 2).reverse()));
  const addRow = () => changeRows([...rows, toRow(clipOf(0), Math.max(...rows.map(({ key }) => key)) + 1)]);

  return (
    <>
      <div className={styles.body}>
        <p className={styles.note}>按顺序拼接 2–8 段，可重复选择同一视频。结束留空表示视频结尾。</p>
        {!isAvailable && <StatusLine message={offer?.reason || '视频拼接能力尚未确认'} tone="warning" />}
        {recoveryOnly && <StatusLine message="拼接正在处理中" tone="working" />}
        <fieldset
          className={styles.list}
          aria-label="拼接片段"
          disabled={busy || recoveryOnly}
          onChange={clearMessages}
        >
          {rows.map((row, index) => {
            const name = `片段 ${index + 1}`;
            return (
              <div key={row.key} className={styles.card}>
                <div className={styles.line}>
                  <b>{name}</b>
                  <IconButton
                    size="small"
                    icon={ArrowUp}
                    label={`${name} 上移`}
                    disabled={index === 0}
                    onClick={onFirstClick(() => swap(index - 1))}
                  />
                  <IconButton
                    size="small"
                    icon={ArrowDown}
                    label={`${name} 下移`}
                    disabled={index === rows.length - 1}
                    onClick={onFirstClick(() => swap(index))}
                  />
                  <IconButton
                    size="small"
                    icon={Trash2}
                    label={`删除${name}`}
                    disabled={rows.length <= MIN_CLIPS}
                    onClick={onFirstClick(() => changeRows(rows.toSpliced(index, 1)))}
                  />
                </div>
                <ClipFields
                  name={name}
                  row={row}
                  videos={videos}
                  onChange={(changes) => changeRows(rows.with(index, { ...row, ...changes }))}
                />
              </div>
            );
          })}
          <Button icon={Plus} disabled={rows.length >= MAX_CLIPS || videos.length === 0} onClick={addRow}>
            添加片段
          </Button>
          <SecondsField
            label="转场（0–2 秒）"
            name="转场秒数"
            placeholder="0"
            max={2}
            value={transition}
            onChange={setTransition}
          />
        </fieldset>
        <p className={styles.note}>
          转场须小于每段时长的一半；总时长不超过 180 秒。关闭面板不会停止已提交的处理。
        </p>
      </div>
      <div className={styles.foot}>
        <StatusLine message={error || notice} tone={error ? 'error' : 'neutral'} />
        <Button
          look="strong"
          wide
          disabled={!isAvailable || videos.length === 0 || loading}
          busy={busy || recoveryOnly}
          busyText="处理中…"
          onClickCapture={notePress}
          // It stands where the panel before it has the button that opens this one.
          onClick={onFirstClick(submit)}
        >
          提交拼接
        </Button>
        <p className={styles.note}>{settledPrice.note}</p>
      </div>
    </>
  );
}

interface ClipFieldsProps {
  name: string;
  row: Row;
  videos: readonly CanvasNode[];
  onChange(changes: Partial<Row>): void;
}

function ClipFields({ name, row, videos, onChange }: ClipFieldsProps) {
  const video = videos.find(({ id }) => id === row.source);
  const seconds = videoSeconds(video);
  const missing = { value: row.source, label: row.source ? '素材已不可用，请重新选择' : '请选择视频素材' };
  return (
    <>
      <LabeledSelectField
        label="视频"
        aria-label={`${name} 视频`}
        options={[
          ...(video ? [] : [missing]),
          ...videos.map(({ id, title }) => ({ value: id, label: title || id })),
        ]}
        value={row.source}
        onChange={(source) => onChange({ source })}
      />
      <div className={styles.pair}>
        <SecondsField
          label="开始（秒）"
          name={`${name} 开始秒数`}
          placeholder="0"
          value={row.start}
          onChange={(start) => onChange({ start })}
        />
        <SecondsField
          label="结束（秒）"
          name={`${name} 结束秒数`}
          placeholder="视频结尾"
          value={row.end}
          onChange={(end) => onChange({ end })}
        />
      </div>
      <p className={styles.note}>
        {seconds === undefined ? '实际时长待服务端校验' : `素材时长 ${seconds} 秒`}
      </p>
    </>
  );
}

interface SecondsFieldProps {
  label: string;
  name: string;
  placeholder: string;
  max?: number;
  value: string;
  onChange(text: string): void;
}

/** A number field reports unparsable text as empty, which would mean the whole video. */
function SecondsField({ name, value, onChange, ...field }: SecondsFieldProps) {
  const report = ({ currentTarget: input }: FormEvent<HTMLInputElement>) =>
    onChange(input.validity.badInput ? UNPARSABLE : input.value);
  return (
    <LabeledInputField
      {...field}
      aria-label={name}
      type="number"
      align="end"
      min={0}
      step="any"
      defaultValue={value}
      onInput={report}
    />
  );
}
