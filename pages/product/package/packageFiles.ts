import { sumPointsExact } from '../../../contracts/values/points';
import { compactLocalTimestamp } from '../../../contracts/values/stamps';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  PACKAGE_REPORT_COUNT_LABELS,
  PACKAGE_REPORT_TITLES,
  PACKAGE_STEP_FOLDERS,
  PACKAGE_STEP_ORDER,
  type PackageStep,
} from './packageSteps';

/** One step of one product, as `package.json` holds it. */
export interface PackageStepRecord {
  type: PackageStep;
  folder: string;
  status: 'pending' | 'running' | 'success' | 'failed' | 'skipped';
  started_at: string;
  finished_at: string;
  task_ids: string[];
  files: string[];
  points_estimated: number | null;
  points_actual: number | null;
  error: string;
  /** These six are written after an SKU step of the legacy engine has succeeded. */
  sku_quantities?: number[];
  template_id?: string;
  reference_mode?: string;
  reference_image_count?: number;
  aspect_ratio?: string;
  size_tier?: string;
}

export const newPackageStep = (type: PackageStep): PackageStepRecord => ({
  type,
  folder: PACKAGE_STEP_FOLDERS[type],
  status: 'pending',
  started_at: '',
  finished_at: '',
  task_ids: [],
  files: [],
  points_estimated: null,
  points_actual: null,
  error: '',
});

export const savedPathsOf = ({ details }: GenerationTask): string[] =>
  (details?.已保存路径 ?? '').split('\n').filter(Boolean);

/** The service's ids and the saved files of a step's requests. */
export const packageStepResults = (tasks: readonly GenerationTask[]) => ({
  task_ids: tasks.flatMap(({ taskId }) => taskId || []),
  files: [...new Set(tasks.flatMap(savedPathsOf))],
});

/** Null when an amount is missing. */
export function pointsSum(amounts: readonly unknown[]): number | null {
  const sum = sumPointsExact(amounts);
  return sum === null ? null : Number(sum);
}

/** The host cuts longer folder names. */
const MAX_FOLDER_NAME = 80;

function cleanProductName(name: string, length: number): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: file names can't hold them
  const cleaned = name.replace(/[<>:"/\\|?*\u0000-\u001f\s]+/g, ' ').trim();
  // Never ends with half a character.
  const cut = cleaned.slice(0, length).replace(/[\ud800-\udbff]$/, '');
  return cut.trim() || '未命名商品';
}

/** The name gives way to the suffix, which keeps the folders of one run apart. */
export function packageFolderBaseName(name: string, time: Date, suffix = ''): string {
  const end = `_${compactLocalTimestamp(time)}${suffix}`;
  return cleanProductName(name, Math.min(60, MAX_FOLDER_NAME - end.length)) + end;
}

function summarizePackageSteps(steps: readonly PackageStepRecord[]) {
  const count = (status: PackageStepRecord['status']) =>
    steps.filter((step) => step.status === status).length;
  return {
    status: count('failed') > 0 ? 'partial_failed' : 'success',
    total_files: steps.flatMap(({ files }) => files).length,
    success_steps: count('success'),
    failed_steps: count('failed'),
    skipped_steps: count('skipped'),
  };
}

export interface PackageDescription {
  workflowId: string;
  productName: string;
  createdAt: string;
  outputDir: string;
  productFileNames: string[];
}

export function buildPackageManifest(description: PackageDescription, steps: readonly PackageStepRecord[]) {
  const hasSku = steps.some(({ type, status }) => type === 'sku_images' && status !== 'skipped');
  const folders = Object.entries(PACKAGE_STEP_FOLDERS).filter(([type]) => hasSku || type !== 'sku_images');
  return {
    workflow_id: description.workflowId,
    product_name: description.productName,
    created_at: description.createdAt,
    output_dir: description.outputDir,
    folders: Object.fromEntries(folders),
    selected_steps: steps.map(({ type }) => type),
    source_files: { product_images: description.productFileNames, sku_images: [] },
    steps,
    summary: summarizePackageSteps(steps),
  };
}

export type ProductPackageManifest = ReturnType<typeof buildPackageManifest>;

function resultLine({ type, status, files, error }: PackageStepRecord): string {
  const title = PACKAGE_REPORT_TITLES[type];
  if (status === 'success') return `[成功] ${title}：${files.length} 张`;
  if (status === 'skipped') return `[跳过] ${title}：${error || '未执行'}`;
  return status === 'failed' ? `[失败] ${title}：${error || '生成失败'}` : `[未完成] ${title}`;
}

export function formatPackageReport(manifest: ProductPackageManifest): string {
  const { steps } = manifest;
  const fileCount = (step: PackageStep) => steps.find(({ type }) => type === step)?.files.length ?? 0;
  const failures = steps
    .filter(({ status }) => status === 'failed')
    .map(({ type, error }) => `${PACKAGE_REPORT_TITLES[type]}：${error}`);
  return [
    'Orvanta一键商品素材包报告',
    '',
    `商品名称：${manifest.product_name}`,
    `创建时间：${manifest.created_at.replace('T', ' ').slice(0, 19)}`,
    `输出目录：${manifest.output_dir}`,
    '',
    '执行结果：',
    ...steps.map(resultLine),
    '',
    '文件统计：',
    ...PACKAGE_STEP_ORDER.map((step) => `${PACKAGE_REPORT_COUNT_LABELS[step]}：${fileCount(step)} 张`),
    '',
    '失败信息：',
    failures.join('\n') || '无',
    '',
  ].join('\n');
}

/** Replaces both files of a package. */
export function writePackageFiles(description: PackageDescription, steps: readonly PackageStepRecord[]) {
  const manifest = buildPackageManifest(description, steps);
  return orvanta.productPackageWriteFiles({
    outputDir: description.outputDir,
    files: [
      { relativePath: 'package.json', content: JSON.stringify(manifest, null, 2) },
      { relativePath: 'report.txt', content: formatPackageReport(manifest) },
    ],
  });
}
