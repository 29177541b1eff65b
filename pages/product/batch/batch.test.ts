/*
 * Checks the path of a batch from its form to its notice. Form, files and ticked templates become
 * lines, lines become request bodies and keys, and the records of sent lines become groups,
 * notices and results. Most cases build a form with `aForm` and a template with `template`, then
 * compare the plan, the body or the keys; the later ones start from task records made by `line` or
 * `aTask`. No case talks to a service, but drafts, acknowledgements and records go through the
 * page's storage, so each case needs the fresh page that is opened before it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, scopedStorageKey } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { resultsOfTask } from '../../tasks/legacy/resultsOfTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import type { TaskStatus } from '../../tasks/records/requestStage';
import { sentBody } from '../../tasks/records/sentBody';
import { aTask } from '../../tasks/testing/aTask';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { mergeEditableTemplateNotes } from '../../templates/store/templatePayload';
import { type BatchForm, batchFileKey, newBatchForm, withFiles, withoutFile } from './BatchForm';
import type { BatchKind } from './BatchKind';
import { type BatchNotice, batchCompletionNotice, markBatchCompletionAcked } from './batchCompletion';
import { type BatchDraft, readBatchDraft } from './batchDraft';
import { batchGroups } from './batchGroups';
import { batchLineBody, vessa30TileSize } from './batchLineBody';
import { batchLineRequest, keyedBatchLines } from './batchLineRequest';
import { previewRows } from './batchRows';
import { planBatchLines } from './planBatchLines';
import { sendBatchLines } from './sendBatchLines';

// The notice cases all acknowledge the same key, `batch:g`, so storage that outlived a case would
// hide the notice that the next one expects. The account scope comes second because the stored
// keys are scoped by it.
beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});

/**
 * Both files hold one byte, so name and position are what tell their keys apart.
 */
const [a, b] = [new File(['a'], 'a.jpg'), new File(['b'], 'b.jpg')];
/**
 * The name doubles as the id, so two templates with different names differ in both.
 */
const template = (name: string, payload = {}) => ({ id: name, name, payload }) as SavedTemplate;

/**
 * The files go in through `withFiles`, which gives each an entry in `bindings`; the draft changes
 * are laid over the stored or default draft afterwards.
 */
function aForm(kind: BatchKind, files: File[], draft: Partial<BatchDraft> = {}): BatchForm {
  const form = withFiles(newBatchForm('domestic', kind), files);
  return { ...form, draft: { ...form.draft, ...draft } };
}

test('photos are multiplied by templates; filled scripts take the images in rotation', () => {
  const details = planBatchLines(aForm('detail', [a, b]), [template('夏'), template('冬')]);
  expect(details.map(({ name, ruleText }) => name + ruleText)).toEqual([
    'a.jpg夏',
    'a.jpg冬',
    'b.jpg夏',
    'b.jpg冬',
  ]);
  // The second script is blank and the fifth lies beyond the count of 4, so three lines remain.
  // They keep the numbers of their places, but the images rotate over the filled scripts: 一 takes
  // a, 三 as the second filled one takes b, and 四 takes a again.
  const form = aForm('video', [a, b], { videoTaskCount: 4, videoScripts: ['一', ' ', '三', '四', '隐藏'] });
  expect(planBatchLines(form, []).map(({ name, file }) => `${name} ${file.name}`)).toEqual([
    '视频任务 01 a.jpg',
    '视频任务 03 b.jpg',
    '视频任务 04 a.jpg',
  ]);
  // The table also shows which image an empty script would take.
  expect(previewRows(form, 0).map(({ line }) => line?.file.name)).toEqual([
    'a.jpg',
    'b.jpg',
    'b.jpg',
    'a.jpg',
  ]);
});

// A name that stays unique, such as 杯, is used bare; those that collide get their two-digit place
// in front. The title has 83 characters and is cut to 80, which removes the colour, so the last
// two names agree only after the cut.
test('each photo has a folder of its own, also where names agree once they are cut', () => {
  const title = 'Long sleeve ribbed cotton pullover for women, regular fit, autumn and winter, soft ';
  const names = ['主图.jpg', '杯.jpg', '主图.png', `${title} Black.jpg`, `${title} White.jpg`];
  const files = names.map((name) => new File([name], name));
  const folders = planBatchLines(aForm('detail', files), []).map(({ folder }) => folder);
  const longName = title.slice(0, 80);
  expect(folders).toEqual(['01_主图', '杯', '03_主图', `04_${longName}`, `05_${longName}`]);
});

// The key contains the position. After the swap a is looked up under place 1 and b under place 0,
// neither of which has a binding, so both lines come out empty.
test('exact bindings survive only the same file at the same position', () => {
  const bindings = { [batchFileKey(a, 0)]: { sceneFiles: [b], modelFiles: [] } };
  const form = { ...aForm('detail', [a, b], { matchMode: 'exact' }), bindings };
  const scenes = (files: File[]) => planBatchLines(withFiles(form, files), []).map((line) => line.sceneFiles);
  expect(scenes([a, b])).toEqual([[b], []]);
  expect(scenes([b, a])).toEqual([[], []]);
});

// The binding of b is stored under place 1. Removing a moves b to place 0, and its binding has to
// be stored under the new key or the lookup would miss it.
test('a photo that is removed leaves the others their bindings', () => {
  const binding = { sceneFiles: [a], modelFiles: [] };
  const bindings = { [batchFileKey(b, 1)]: binding };
  const form = withoutFile({ ...aForm('detail', [a, b], { matchMode: 'exact' }), bindings }, a);
  expect(planBatchLines(form, []).map(({ file, sceneFiles }) => [file, sceneFiles])).toEqual([[b, [a]]]);
});

// The prompt has two spaces that must arrive as one, and the sentence about the model image must
// start on a line of its own. The urls are expected in the order product, model, scene.
test("a detail request takes its template's ratio and prompt, and names the model images", () => {
  const form = aForm('detail', [a], { imageModel: 'image_nanoBanana2' });
  const templates = [template('方', { param_detail_ratio_输出比例: '1:1', prompt_1: '暖色  背景' })];
  const [body] = planBatchLines(form, templates).map((line) =>
    batchLineBody(form, templates, line, 'id', { main: 'p', model: ['m'], scene: ['s'] }),
  );
  expect(body).toMatchObject({
    size: '4080x4080',
    urls: ['p', 'm', 's'],
    prompt: expect.stringMatching(/^暖色 背景.*\n已上传模特图/s),
    params: { tile_ratio: '1:1', slice_rows: 3, active_template_name: '方', model_reference_count: 1 },
  });
});

// 夏 and 冬 state no ratio and share the default size, which therefore appears once. An empty
// selection gives that default too.
test('the form names a size for each ratio of the ticked templates, once', () => {
  const tall = template('长', { param_detail_ratio_输出比例: '9:16' });
  expect(vessa30TileSize([template('夏'), tall, template('冬')])).toBe('256 × 341 或 240 × 427');
  expect(vessa30TileSize([])).toBe('256 × 341');
});

// The first text is not valid JSON and must give the plain defaults. In the second each value is
// present but unusable: a duration of 7 falls back to 10, not to the 6 of a missing one, and 99
// tasks are capped at 10.
test.each([
  ['{', { videoDuration: '6', videoTaskCount: 3, imageModel: 'image_gpt' }],
  [
    '{"domestic:video":{"videoDuration":"7","videoRatio":"1:1","videoTaskCount":99,"imageModel":"image_gpt_fast"}}',
    { videoDuration: '10', videoRatio: '9:16', videoTaskCount: 10, imageModel: 'image_gpt' },
  ],
])('the stored draft %s gives usable settings', (text, expected) => {
  surroundings.windowStorage.setItem(scopedStorageKey('orvx.batch.drafts.v1'), text);
  expect(readBatchDraft('domestic', 'video')).toMatchObject(expected);
});

/**
 * The keys tell whether two forms ask for the same thing, so these cases compare keys and never
 * their content.
 */
const keysOf = (form: BatchForm, templates: SavedTemplate[] = []) =>
  keyedBatchLines(form, templates).map(({ key }) => key);

/**
 * Same name and same size as `a`, but other bytes and another modification time.
 */
const another = new File(['b'], 'a.jpg', { lastModified: 1 });
test.each<[string, File, Partial<BatchDraft>, boolean]>([
  ['a look at the ratios of Vessa 3.5', a, { imageRatio: '3:4' }, true],
  ['the choice of another photo with the same name and size', another, {}, false],
  ['the choice of Vessa 3.5', a, { imageModel: 'image_gpt_2_5' }, false],
])('after %s a line asks for the same: %s', (_, file, draft, isSame) => {
  // The ratio in the draft belongs to Vessa 3.5, so changing it under the default model must not
  // change the key, while switching to that model must.
  expect(keysOf(aForm('detail', [file], draft))[0] === keysOf(aForm('detail', [a]))[0]).toBe(isSame);
});

test.each(['image_gpt', 'image_nanoBanana2'])(
  'a line asks for the same when the service names its template, %s',
  (imageModel) => {
    // `named` differs from 夏 in its id alone. The request body carries template ids, so the key
    // must not depend on them, or a template would count as new once its id changes.
    const form = aForm('detail', [a], { imageModel });
    const named = { ...template('夏'), id: '4711' };
    expect(keysOf(form, [named])).toEqual(keysOf(form, [template('夏')]));
    // Here the payloads are equal too, so it is the name that has to separate the keys.
    expect(keysOf(form, [template('冬')])).not.toEqual(keysOf(form, [named]));
  },
);

// Both lines have the same image and text and differ only in their place, which has to be enough
// for two keys.
test('two equal scripts ask for two videos', () => {
  expect(new Set(keysOf(aForm('video', [a], { videoTaskCount: 2, videoScripts: ['一', '一'] }))).size).toBe(
    2,
  );
});

test.each(['image_gpt', 'image_nanoBanana2'])(
  "with %s, a template names each line's own product, and has its notes once",
  (imageModel) => {
    // The template was saved with 保温杯 as its product name, and the merge adds one editable note.
    const payload = mergeEditableTemplateNotes(
      { param_detail_product_hint_商品名称: '保温杯', prompt_详情页方案1提示词: '首屏' },
      ['面料要清楚'],
    );
    const form = aForm('detail', [new File(['a'], '跑步鞋.jpg')], { imageModel });
    const templates = [template('夏', payload)];
    const [line] = planBatchLines(form, templates);
    const urls = { main: 'https://p/x.jpg', model: [], scene: [] };
    const { prompt } = line ? sentBody(batchLineRequest(form, templates, line, 'id', urls)) : {};
    // The name comes from the file 跑步鞋.jpg, in place of the 保温杯 in the template.
    expect(prompt).toContain('商品名称 / 类型：跑步鞋。');
    // Splitting gives two parts exactly when the note occurs once; a second copy in the prompt
    // would give three.
    expect(String(prompt).split('面料要清楚')).toHaveLength(2);
  },
);

const line = (id: string, status: TaskStatus, createdAt?: string) =>
  aTask({ id, page: 'batch', workspace: '详情页图片', status, ...(createdAt && { createdAt }) });

// Compared as text, `g-10` would come before `g-2`. Run h started an hour later than g and so
// leads, although the input lists a line of g first.
test('the run that was started last comes first, in numeric order, whichever changed last', () => {
  const tasks = [
    line('g-10', '已完成', '2026-01-01T08:00:00Z'),
    line('h-0', '已完成', '2026-01-01T09:00:00Z'),
    line('g-2', '已完成', '2026-01-01T08:00:00Z'),
  ];
  expect(batchGroups(tasks, '详情页图片').map((group) => group.map(({ id }) => id))).toEqual([
    ['h-0'],
    ['g-2', 'g-10'],
  ]);
});

/**
 * Follows the failure count when some of those lines did produce a result that is not saved yet.
 */
const kept = '（其中 1 条已生成，系统会继续保存，无需重新生成）';
test.each<[TaskStatus[], Partial<BatchNotice>?]>([
  [['已完成', '已完成'], { title: '批量任务完成', text: '批量任务已全部完成，共 2 条' }],
  [['已完成', '已取消生成'], { title: '批量任务完成', text: '批量任务已全部完成，共 1 条' }],
  [['已完成', '提交失败'], { title: '批量任务部分完成', text: '批量任务完成 1 条，失败 1 条' }],
  [['已完成', '提交失败', '保存部分失败'], { text: `批量任务完成 1 条，失败 2 条${kept}` }],
  [['保存部分失败'], { title: '批量任务保存失败', text: `失败 1 条${kept}`, hasResults: true }],
  [['提交失败', '已取消生成'], { title: '批量任务失败', text: '失败 1 条', hasResults: false }],
  [['已取消生成']],
  [['已完成', '等待恢复']],
])('lines %s: the notice says %j until it is acknowledged', (statuses, notice) => {
  // All lines share the run g, so the group's key is `batch:g` in every row.
  const group = statuses.map((status, index) => line(`g-${index}`, status));
  if (notice) expect(batchCompletionNotice(group)).toMatchObject(notice);
  else expect(batchCompletionNotice(group)).toBeUndefined();
  // Rows without a notice run through this as well; for them nothing may appear before or after.
  markBatchCompletionAcked('batch:g');
  expect(batchCompletionNotice(group)).toBeUndefined();
});

// 等待恢复 alone keeps a run open, as the last row of the table above shows. With an unknown
// submission and a lookup that found nothing, the line counts as failed, so the run can end with
// one done and one failed.
test('a line that never arrived ends its run', () => {
  const state = {
    generationSubmissionState: 'unknown',
    details: { legacyLookupEvidence: 'not_found' },
  } as const;
  const group = [{ ...line('g-0', '等待恢复'), ...state }, line('g-1', '已完成')];
  expect(batchCompletionNotice(group)?.text).toBe('批量任务完成 1 条，失败 1 条');
});

test('a run whose records do not fit into the storage stores nothing', async () => {
  const { storage } = surroundings;
  const write = storage.setItem.bind(storage);
  // Only long texts are refused, so small entries can still be written. `write` was bound to the
  // real method beforehand; calling `storage.setItem` in here would call the mock again without
  // end.
  vi.spyOn(storage, 'setItem').mockImplementation((key, text) => {
    if (text.length > 6_000) throw new Error('quota');
    write(key, text);
  });
  const session = { access_token: 'token', actor_user_id: 1 };
  const form = aForm('detail', [a, b]);
  // The client is an empty object, so the expected message has to come from the storage and not
  // from a reply.
  const sent = sendBatchLines({} as ApiClient, session, form, [], keyedBatchLines(form, []));
  await expect(sent).rejects.toThrow('本地存储空间不足');
  expect(loadGenerationTasks()).toEqual([]);
});

// The workspace in the stored payload marks the task as a video. The cover image is then left out,
// and so is the `ftp` address, which leaves one result.
test("a video line's result is its video, not an image that the reply lists first", () => {
  const task = aTask({ regenerateRequest: { submitMethod: 'generation', payload: { workspace: 'video' } } });
  const data = {
    status: 2,
    image_urls: ['https://x/cover.png'],
    video_urls: ['ftp://x/a', 'https://x/a.mp4'],
  };
  expect(resultsOfTask(task, { data })).toEqual(['https://x/a.mp4']);
});
