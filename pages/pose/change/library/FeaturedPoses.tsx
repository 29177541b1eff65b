import { SearchX } from 'lucide-react';
import { useMemo } from 'react';
import type { PoseTemplate } from '../../../../contracts/pose/poseAssets';
import { twoDigits } from '../../../../contracts/values/twoDigits';
import { EmptyState } from '../../../ui/EmptyState';
import { LabeledSelectField } from '../../../ui/LabeledSelectField';
import { PictureWall } from '../../../ui/PictureWall';
import { StatusLine } from '../../../ui/StatusLine';
import { PoseCard, type PoseSelecting, togglePress } from '../../composer/PoseCard';
import { POSE_VIEWS } from '../../library/poseCategories';
import { MAX_POSE_SELECTION, templateKey } from '../submit/poseSources';
import styles from './PoseLibraryDialog.module.css';
import { matchesPoseFilter, type PoseFilter, poseFamilyOptions, poseTemplateTitle } from './poseLibraryView';

const AGES = [
  { value: 'all', label: '全部' },
  { value: 'adult', label: '成人' },
  { value: 'child', label: '儿童' },
];
const GENDERS = [
  { value: 'all', label: '全部' },
  { value: 'woman', label: '女' },
  { value: 'man', label: '男' },
];

interface FeaturedPosesProps {
  templates: readonly PoseTemplate[];
  isLoading: boolean;
  error: string;
  filter: PoseFilter;
  onFilterChange: (filter: PoseFilter) => void;
  selecting?: PoseSelecting;
}

export function FeaturedPoses({
  templates,
  isLoading,
  error,
  filter,
  onFilterChange,
  selecting,
}: FeaturedPosesProps) {
  const visible = useMemo(
    () =>
      templates.flatMap((template, index) =>
        matchesPoseFilter(template, filter) ? [{ template, index }] : [],
      ),
    [templates, filter],
  );
  const change = (patch: Partial<PoseFilter>) => onFilterChange({ ...filter, ...patch });
  const isChild = filter.age === 'child';

  return (
    <>
      <div className={styles.filters}>
        <LabeledSelectField
          label="年龄"
          options={AGES}
          value={filter.age}
          onChange={(age) => change(age === 'child' ? { age, gender: 'all' } : { age })}
        />
        <LabeledSelectField
          label="性别"
          options={GENDERS}
          value={filter.gender}
          disabled={isChild}
          onChange={(gender) => change({ gender })}
        />
        <LabeledSelectField
          label="姿势分类"
          options={poseFamilyOptions(templates)}
          value={filter.family}
          onChange={(family) => change({ family })}
        />
        <LabeledSelectField
          label="视角"
          options={POSE_VIEWS}
          value={filter.view}
          onChange={(view) => change({ view })}
        />
        <h3 className={styles.head}>
          精选姿势
          <small>
            {visible.length} 张可见{selecting && ` · 已选 ${selecting.keys.length}/${MAX_POSE_SELECTION}`}
          </small>
        </h3>
      </div>
      {isChild && <p className={styles.note}>儿童姿势不区分男、女；性别筛选已暂时忽略。</p>}
      <StatusLine message={error} tone="error" />
      {isLoading && templates.length === 0 && <StatusLine message="正在加载姿势图库…" tone="working" />}
      {!isLoading && !error && visible.length === 0 && (
        <EmptyState alone icon={SearchX} title="没有符合当前筛选的姿势，试试放宽条件。" />
      )}
      {visible.length > 0 && (
        <PictureWall
          label="姿势模板库"
          items={visible}
          keyOf={({ template }) => template.templateId}
          ratioOf={() => 3 / 4}
          captionHeight={24}
          columnWidth={132}
          maxColumns={7}
          hasArrowKeys
          view={JSON.stringify(filter)}
        >
          {({ template, index }, _ratio, tabIndex) => {
            const title = poseTemplateTitle(template, index);
            return (
              <PoseCard
                title={title}
                tabIndex={tabIndex}
                number={twoDigits(index + 1)}
                src={template.thumbUrl || template.effectPreviewUrl}
                press={togglePress(selecting, templateKey(template.templateId), title)}
              />
            );
          }}
        </PictureWall>
      )}
    </>
  );
}
