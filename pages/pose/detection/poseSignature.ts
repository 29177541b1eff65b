import { isSeen, type Person } from './landmarks';

interface Point {
  x: number;
  y: number;
}

/** The visible joints by landmark number, relative to the shoulder centre and in units of the body's size. */
export type PoseSignature = Record<string, Point>;

/** Shoulders, elbows, wrists, hips, knees and ankles. */
const POSE_SIGNATURE_KEYPOINTS = [11, 12, 13, 14, 15, 16, 23, 24, 25, 26, 27, 28];
const MIN_KEYPOINTS = 6;
const MIN_BODY_SCALE = 0.04;
const MAX_SIMILAR_DISTANCE = 0.18;

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);
const midpoint = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 });

export function poseSignature(person: Person, width: number, height: number): PoseSignature | null {
  const aspect = width / height;
  if (!(width > 0 && height > 0 && Number.isFinite(aspect))) return null;
  const joints = new Map<number, Point>();
  for (const keypoint of POSE_SIGNATURE_KEYPOINTS) {
    const point = person[keypoint];
    if (isSeen(point)) joints.set(keypoint, { x: point.x * aspect, y: point.y });
  }
  const [leftShoulder, rightShoulder, leftHip, rightHip] = [11, 12, 23, 24].map((key) => joints.get(key));
  if (!leftShoulder || !rightShoulder || joints.size < MIN_KEYPOINTS) return null;
  const centre = midpoint(leftShoulder, rightShoulder);
  const torso = leftHip && rightHip ? distance(centre, midpoint(leftHip, rightHip)) : 0;
  const scale = Math.max(distance(leftShoulder, rightShoulder), torso);
  if (scale < MIN_BODY_SCALE) return null;
  return Object.fromEntries(
    [...joints].map(([key, { x, y }]) => [key, { x: (x - centre.x) / scale, y: (y - centre.y) / scale }]),
  );
}

export function poseSignaturesSimilar(
  a: PoseSignature | null | undefined,
  b: PoseSignature | null | undefined,
): boolean {
  if (!a || !b) return false;
  const distances = Object.entries(a).flatMap(([key, point]) => (b[key] ? [distance(point, b[key])] : []));
  const sum = distances.reduce((total, next) => total + next, 0);
  return distances.length >= MIN_KEYPOINTS && sum / distances.length <= MAX_SIMILAR_DISTANCE;
}
