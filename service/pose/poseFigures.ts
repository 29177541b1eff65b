/*
 * Holds the fixed set of drawn poses and picks one by photo digest, by prompt text or by template
 * number. The same input gives the same figure each time, so nothing about the choice needs
 * storing. The list's order counts: changing it reassigns digests and templates and can change
 * which prompt words win.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { projectRoot } from '../projectRoot';

/** The drawn poses. Each has a mannequin and a model picture in `pictures/poses`. */
const figures = [
  { figure: 'stand', name: '自然站立', words: /站|立/ },
  { figure: 'walk', name: '侧身迈步', words: /走|步|回眸/ },
  { figure: 'hands-on-hips', name: '双手叉腰', words: /叉腰/ },
  { figure: 'crossed-arms', name: '交叠抱臂', words: /抱臂/ },
  { figure: 'sit', name: '方台侧坐', words: /坐|蹲/ },
  { figure: 'hand-in-pocket', name: '双手插兜', words: /插兜/ },
  { figure: 'hand-to-hair', name: '抬手抚发', words: /抚发/ },
  { figure: 'stretch', name: '举臂伸展', words: /伸展|举/ },
  { figure: 'lean', name: '单肘倚台', words: /倚|靠/ },
  { figure: 'holding-bag', name: '单手提包', words: /包/ },
] as const;

export const mannequinCondition = {
  conditionKind: 'mannequin',
  conditionVersion: 'pose-mannequin-condition-v1',
};

export const isFigure = (name: string): boolean => figures.some(({ figure }) => figure === name);

/**
 * Wraps around the ten figures: index 23 gives entry 3, `crossed-arms`. An index that is NaN finds
 * no entry and falls back to the first.
 */
const figureAt = (index: number) => figures[index % figures.length] ?? figures[0];

/** The mannequin that an uploaded photo becomes, chosen by its digest. */
export const figureOfDigest = (sha256: string): string =>
  figureAt(Number.parseInt(sha256.slice(0, 6), 16)).figure;

/**
 * The first match in list order wins: a prompt with both 站 and 插兜 gives `stand`.
 */
export const figureOfText = (prompt: string): string | undefined =>
  figures.find(({ words }) => words.test(prompt))?.figure;

export const figurePath = (figure: string): string =>
  join(projectRoot(), 'service/pictures/poses', `mannequin-${figure}.webp`);

/**
 * Flattening fills transparent areas with the background colour before the WebP becomes a PNG.
 */
export const mannequinPng = (figure: string): Promise<Buffer> =>
  sharp(figurePath(figure)).flatten({ background: '#f2f2f0' }).png().toBuffer();

export const figurePreviewUrl = (origin: string, figure: string): string =>
  `${origin}/pose-figures/${figure}`;

/**
 * `pose_t0012` gives 12. Other shapes give null, not 0, which is the first template.
 */
export const templateIndex = (templateId: string): number | null =>
  /^pose_t\d{4}$/.test(templateId) ? Number(templateId.slice(6)) : null;

export const figureOfTemplate = (index: number): string => figureAt(index).figure;

export function poseTemplate(origin: string, index: number) {
  const { figure, name } = figureAt(index);
  // Counts passes through the list. Index 23 is in round 2: name `交叠抱臂 3`, view `right`, subject
  // `woman`.
  const round = Math.floor(index / figures.length);
  // An address of its own for each template, as a real library has.
  const preview = `${figurePreviewUrl(origin, figure)}?template=${index}`;
  return {
    templateId: `pose_t${String(index).padStart(4, '0')}`,
    name: round === 0 ? name : `${name} ${round + 1}`,
    family: figure.replaceAll('-', '_'),
    view: ['front', 'left', 'right', 'back'][round % 4],
    subject: ['woman', 'woman', 'woman', 'man', 'child'][round % 5],
    thumbUrl: preview,
    effectPreviewUrl: preview,
    mannequinPreviewUrl: preview,
    mannequinAssetId: `pma_t${index}`,
    mannequinStatus: 'ready',
    ...mannequinCondition,
    enabled: true,
  };
}
