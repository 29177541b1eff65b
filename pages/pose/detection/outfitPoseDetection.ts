/// <reference types="vite/client" />
import { type DetectedFaces, faceBoxesFromPoses } from './faceBoxes';
import workerUrl from './PoseQualityWorker?worker&url';
import { type PoseSignature, poseSignature } from './poseSignature';
import { runPoseDetectionWorker } from './runPoseDetectionWorker';

async function detectPeople(file: Blob, signal?: AbortSignal) {
  const bitmap = await createImageBitmap(file);
  // Read before the transfer, which leaves an empty bitmap behind.
  const { width, height } = bitmap;
  try {
    return { people: await runPoseDetectionWorker(bitmap, workerUrl, signal), width, height };
  } finally {
    bitmap.close();
  }
}

/** Null unless the picture shows exactly one person whose pose can be measured. */
export async function detectOutfitPoseSignature(
  file: Blob,
  signal?: AbortSignal,
): Promise<PoseSignature | null> {
  signal?.throwIfAborted();
  const { people, width, height } = await detectPeople(file, signal);
  signal?.throwIfAborted();
  return people.length === 1 && people[0] ? poseSignature(people[0], width, height) : null;
}

export async function detectOutfitFaceBoxes(file: Blob, signal?: AbortSignal): Promise<DetectedFaces> {
  const { people, width, height } = await detectPeople(file, signal);
  return faceBoxesFromPoses(people, width, height);
}
