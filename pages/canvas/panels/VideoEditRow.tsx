import { ArrowRight } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasDerivativeActions } from '../../../contracts/canvas/CanvasModelRoutes';
import { notePress } from '../../base/pressSeries';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { classNames } from '../../ui/classNames';
import { onFirstClick } from '../../ui/onFirstClick';
import { Ring } from '../../ui/Ring';
import select from '../../ui/Select.module.css';
import floating from '../editor/floating.module.css';
import { actionObstacle } from '../video/actionObstacle';
import { videoSeconds } from '../video/concatParams';
import type { DerivativeParams } from '../video/derivativeSpec';
import styles from './videoPanels.module.css';

/** Shared by all rows; at most one shows its keyframe options. */
export interface GridChoice {
  openNodeId: string;
  count: number;
  timestamps: boolean;
}

interface VideoEditRowProps {
  node: CanvasNode;
  isBusy: boolean;
  actions: CanvasDerivativeActions;
  grid: GridChoice;
  onGridChange(changes: Partial<GridChoice>): void;
  onFocus(): void;
  onDerive(action: string, params?: DerivativeParams): void;
}

/** The page draws the list, so a double click on a choice doesn't press the paid button below it unnoticed. */
const SELECT = classNames(floating.field, select.select);
const GRID = 'video_keyframe_grid';
const STRATEGIES = {
  core_keyframes: '关键帧',
  per_second: '逐秒',
  edit_cuts: '剪辑切点',
  complete_shots: '首尾帧',
};
const CROP_FIELDS = [
  ['x', '左'],
  ['y', '上'],
  ['w', '宽'],
  ['h', '高'],
] as const;
const INITIAL_FORM = {
  start: '0',
  end: '',
  x: '0',
  y: '0',
  w: '100',
  h: '100',
  mode: 'first',
  seconds: '0',
};

const number = (text: string): number => Math.max(0, Number(text) || 0);
const offset = (text: string): number => Math.min(1, Math.max(0, number(text) / 100));
const extent = (text: string): number => Math.min(1, Math.max(0.01, (number(text) || 100) / 100));

export function VideoEditRow(props: VideoEditRowProps) {
  const { node, isBusy, actions, grid, onGridChange, onDerive } = props;
  const [form, setForm] = useState(INITIAL_FORM);
  const obstacleTo = (action: string) => actionObstacle(actions[action], node, isBusy);
  const showsGridOptions = grid.openNodeId === node.id && !obstacleTo(GRID);

  const state = (action: string, tooltip: string) => ({
    size: 'small' as const,
    tooltip,
    disabled: obstacleTo(action),
  });
  const button = (
    label: string,
    action: string,
    tooltip: string,
    params?: DerivativeParams,
    obstacle = '',
  ) => (
    <Button
      {...state(action, tooltip)}
      {...(obstacle && { disabled: obstacle })}
      onClickCapture={notePress}
      onClick={onFirstClick(() => onDerive(action, params))}
    >
      {label}
    </Button>
  );
  const duration = videoSeconds(node) || Infinity;
  // An end of 0 is the end of the video.
  const trim = { start_seconds: number(form.start), end_seconds: number(form.end) };
  const trimObstacle =
    (trim.start_seconds >= duration && '裁剪起点超出视频时长') ||
    (trim.start_seconds >= (trim.end_seconds || Infinity) && '裁剪终点必须大于起点') ||
    '';
  const frame = {
    mode: form.mode,
    ...(form.mode === 'current' && { position_seconds: number(form.seconds) }),
  };
  const frameObstacle = (frame.position_seconds ?? 0) > duration ? '取帧时间点超出视频时长' : '';
  const crop = { x: offset(form.x), y: offset(form.y), width: extent(form.w), height: extent(form.h) };
  const exceeds = (start: string, size: string) => Math.round(number(start) + (number(size) || 100)) > 100;
  const cropObstacle =
    exceeds(form.x, form.w) || exceeds(form.y, form.h) ? '裁剪范围超出画面，请调小宽或高' : '';
  const control = (name: keyof typeof form, label: string, action: string) => ({
    className: floating.field,
    'aria-label': `${node.title} ${label}`,
    title: label,
    disabled: obstacleTo(action) !== '',
    value: form[name],
    onChange: (event: { currentTarget: { value: string } }) =>
      setForm({ ...form, [name]: event.currentTarget.value }),
  });

  return (
    <fieldset className={styles.card} aria-label={node.title}>
      <Button look="quiet" size="small" className={styles.title} tooltip={node.title} onClick={props.onFocus}>
        {node.title}
      </Button>
      {isBusy ? (
        <Ring />
      ) : (
        <div className={styles.line}>
          <Button
            {...state(GRID, '按关键帧切成网格分镜图')}
            aria-expanded={showsGridOptions}
            onClick={() => onGridChange({ openNodeId: showsGridOptions ? '' : node.id })}
          >
            抽帧
          </Button>
          {button(
            '按镜头拆分',
            'video_shot_clips',
            '识别画面切点，每个镜头生成独立视频并保留原声；渐变转场可能无法识别',
          )}
          {button('分离音轨', 'video_audio_separate', '把音轨抽出来单独成节点')}
          {button('拆解', 'video_script_breakdown', '把这个视频拆成脚本')}
        </div>
      )}
      {showsGridOptions && <GridOptions {...props} />}
      <div className={styles.line}>
        <NumberInput {...control('start', '裁剪起点（秒）', 'video_trim')} />
        <ArrowRight size={14} aria-hidden />
        <NumberInput {...control('end', '裁剪终点（秒）', 'video_trim')} placeholder="到结尾" />
        {button('裁剪', 'video_trim', '按区间裁剪出新的视频节点', trim, trimObstacle)}
      </div>
      <div className={styles.line}>
        <span className={styles.note}>画面</span>
        {CROP_FIELDS.map(([name, side]) => (
          <NumberInput
            key={name}
            {...control(name, `画面裁剪 ${side}（%）`, 'video_crop')}
            max={100}
            step={1}
            placeholder={INITIAL_FORM[name]}
          />
        ))}
        {button('裁剪画面', 'video_crop', '按画面区域裁出新的视频节点', crop, cropObstacle)}
      </div>
      <div className={styles.line}>
        <select {...control('mode', '取帧位置', 'video_frame_capture')} className={SELECT}>
          <option value="first">首帧</option>
          <option value="last">尾帧</option>
          <option value="current">指定秒</option>
        </select>
        {form.mode === 'current' && (
          <NumberInput {...control('seconds', '取帧时间点（秒）', 'video_frame_capture')} />
        )}
        {button('取一帧', 'video_frame_capture', '按位置取一帧，生成图片节点', frame, frameObstacle)}
      </div>
    </fieldset>
  );
}

const NumberInput = (props: ComponentProps<'input'>) => <input type="number" min={0} step={0.5} {...props} />;

function GridOptions({ grid, onGridChange, onDerive }: VideoEditRowProps) {
  const params = { max_grid_images: grid.count, include_timestamps: grid.timestamps };
  return (
    <fieldset className={styles.options} aria-label="抽帧方式">
      <div className={styles.line}>
        <span className={styles.note}>网格图</span>
        <select
          className={SELECT}
          aria-label="网格图数量"
          value={grid.count}
          onChange={(event) => onGridChange({ count: Number(event.currentTarget.value) })}
        >
          {[1, 2, 3, 4, 5, 6, 7, 8].map((count) => (
            <option key={count}>{count}</option>
          ))}
        </select>
        <Checkbox checked={grid.timestamps} onChange={(timestamps) => onGridChange({ timestamps })}>
          时间戳
        </Checkbox>
      </div>
      <div className={styles.line}>
        {Object.entries(STRATEGIES).map(([split_strategy, label]) => (
          <Button
            key={label}
            size="small"
            onClickCapture={notePress}
            onClick={onFirstClick(() => onDerive(GRID, { ...params, split_strategy }))}
          >
            {label}
          </Button>
        ))}
      </div>
    </fieldset>
  );
}
