// The development page of the task cards: every state a request can have, on the pages that show it. It runs with
// `npx vite` under /tasks/story/, with `?page=white` or `?page=hot_clone` for the others, and is no part of the client.
import { createRoot } from 'react-dom/client';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import '../../ui/tokens.css';
import '../../ui/base.css';
import { beginAccountScope } from '../../base/accountScope';
import { Button } from '../../ui/Button';
import { SegmentedControl } from '../../ui/SegmentedControl';
import { StatusChip } from '../../ui/StatusChip';
import { TooltipGroup } from '../../ui/Tooltip';
import { GenerationResultsPanel } from '../cards/GenerationResultsPanel';
import type { GenerationTask } from '../records/GenerationTask';
import { patchGenerationTask, writeGenerationTasks } from '../records/generationTaskStore';
import styles from './story.module.css';
import { cloneTasks, imageTasks, whiteTasks } from './storyTasks';

beginAccountScope({ actor_user_id: 1 });
const query = new URLSearchParams(location.search);
const page = (query.get('page') ?? 'multi_image') as 'multi_image' | 'white' | 'hot_clone';
const samples = { multi_image: imageTasks, white: whiteTasks, hot_clone: cloneTasks }[page];
/** Filled up with finished ones, to see many: `?count=120`. */
const finished = samples.filter(({ status }) => status === '已完成');
const count = Math.max(samples.length, Number(query.get('count')));
const more = Array.from({ length: count - samples.length }, (_, place) => finished[place % finished.length]);

const tasks = [...samples, ...more].map((sample, place): GenerationTask => {
  const time = new Date(Date.now() - place * 60_000).toISOString();
  const id = `${page}-1766730000000-${1000 + place}`;
  const payload = { model: 'image_gpt', client_request_id: id, business_mode: 'domestic', resolution: '2K' };
  return {
    id,
    businessMode: 'domestic',
    page,
    workspace: workspaceLabel('图片生成'),
    title: '图片生成',
    outputCount: '1',
    outputDir: 'D:\\Orvanta\\国内电商\\图片生成',
    selectedClientModel: page === 'hot_clone' ? 'image_gpt_2_5' : 'image_nanoBanana2_1',
    regenerateRequest: { submitMethod: 'generation', payload },
    createdAt: time,
    updatedAt: time,
    ...sample,
  };
});
writeGenerationTasks(tasks);

/** For measuring: the first card's progress moves. */
Object.assign(globalThis, {
  advance: (progress: number) => patchGenerationTask(tasks[0]?.id ?? '', { progress }),
});

const before = {
  multi_image: <StatusChip label="生成中" tone="working" />,
  white: (
    <SegmentedControl
      label="任务筛选"
      options={['全部', '已完成', '失败'].map((value) => ({ value, label: value }))}
      value="全部"
      onChange={() => {}}
    />
  ),
  hot_clone: undefined,
};

const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <TooltipGroup>
      <main className={styles.page}>
        <section className={styles.results}>
          <GenerationResultsPanel
            page={page}
            businessMode="domestic"
            limit={0}
            appearance={page === 'hot_clone' ? undefined : 'workspace'}
            headingTitle={page === 'white' ? '白底图任务' : undefined}
            beforeHeading={before[page]}
            selectedTaskId={page === 'multi_image' ? tasks[0]?.id : undefined}
            onRestore={() => {}}
            onRegenerate={async () => {}}
          />
        </section>
        <aside className={styles.composer}>
          <Button look="strong" size="large" wide>
            立即生成图片
          </Button>
        </aside>
      </main>
    </TooltipGroup>,
  );
