import { asPlainObject } from '../../../contracts/values/records';
import { isSeen, type Person } from './landmarks';

/** A rectangle in fractions of the picture's width and height. */
export interface FaceBox {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface DetectedFaces {
  boxes: FaceBox[];
  /** A face may have been missed or only partly covered. */
  needsReview: boolean;
}

const FACE_POINT_COUNT = 11;
/** One eye with its ear, the other eye with its ear, and the mouth. */
const FACE_REGIONS = [
  [1, 2, 3, 7],
  [4, 5, 6, 8],
  [9, 10],
];
const EDGE_WITH_ROUNDING = 1.000001;
const CROWD_SIZE = 5;

export function isValidFaceBox(box: unknown): box is FaceBox {
  const { x, y, w, h } = asPlainObject(box) as Record<keyof FaceBox, number>;
  if (![x, y, w, h].every(Number.isFinite)) return false;
  return x >= 0 && y >= 0 && w > 0 && h > 0 && Math.max(x + w, y + h) <= EDGE_WITH_ROUNDING;
}

function faceBoxOf(person: Person, width: number, height: number): FaceBox | null {
  const points = person.slice(0, FACE_POINT_COUNT).filter(isSeen);
  if (points.length < 5) return null;
  const xs = points.map(({ x }) => x * width);
  const ys = points.map(({ y }) => y * height);
  const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
  const size = Math.max(right - left, (bottom - top) * 1.45);
  if (size < 4) return null;
  const centre = (left + right) / 2;
  const x = Math.max(0, centre - 0.85 * size) / width;
  const y = Math.max(0, top - 0.85 * size) / height;
  const w = Math.min(1, (centre + 0.85 * size) / width) - x;
  const h = Math.min(1, (bottom + 0.65 * size) / height) - y;
  return { x, y, w, h };
}

export function faceBoxesFromPoses(persons: readonly Person[], width: number, height: number): DetectedFaces {
  const boxes = persons.map((person) => faceBoxOf(person, width, height)).filter(isValidFaceBox);
  const showsWholeFace = (person: Person) =>
    FACE_REGIONS.every((region) => region.some((point) => isSeen(person[point])));
  const isComplete = boxes.length > 0 && boxes.length === persons.length && persons.every(showsWholeFace);
  return { boxes, needsReview: !isComplete || persons.length >= CROWD_SIZE };
}
