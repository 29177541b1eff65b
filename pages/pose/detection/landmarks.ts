/** One point of the 33-point body layout, in fractions of the picture's width and height. */
export interface Landmark {
  x: number;
  y: number;
  visibility?: number;
}

/** The landmarks of one person, indexed by landmark number. */
export type Person = readonly (Landmark | undefined)[];

export interface PoseWorkerRequest {
  requestId: 'pose-reference';
  bitmap: ImageBitmap;
}

export type PoseWorkerReply = { ok: true; poses: Person[] } | { ok: false; error: string };

export const isSeen = (point: Landmark | undefined): point is Landmark =>
  !!point && Number.isFinite(point.x) && Number.isFinite(point.y) && (point.visibility ?? 0) >= 0.5;
