import { memo, useEffect, useId, useMemo, useState } from 'react';
import { useShown } from '../../base/shown';
import { flowSegmentPath, pointAtLength, samplePath } from '../geometry/edgeGeometry';

const PERIOD_MS = 3000;
const SEGMENT_OFFSETS = [0, 1 / 3, 2 / 3];
/** Each segment brightens towards its head. */
const STOPS = [
  { offset: 0, stopColor: 'var(--accent)', stopOpacity: 0 },
  { offset: 0.38, stopColor: 'var(--accent)', stopOpacity: 0.25 },
  { offset: 0.78, stopColor: 'var(--accent)', stopOpacity: 0.85 },
  { offset: 1, stopColor: 'var(--accent-soft)', stopOpacity: 1 },
];

/** Three segments that travel along an edge while its source is working. */
export const EdgeFlowAnimation = memo(function EdgeFlowAnimation({ pathD }: { pathD: string }) {
  const id = useId();
  const shown = useShown();
  const sample = useMemo(() => samplePath(pathD), [pathD]);
  const [phase, setPhase] = useState(0);

  useEffect(() => {
    if (!sample || !shown || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    const startTime = performance.now();
    let frame = requestAnimationFrame(function advance(now) {
      setPhase((Math.max(0, now - startTime) / PERIOD_MS) % 1);
      frame = requestAnimationFrame(advance);
    });
    return () => cancelAnimationFrame(frame);
  }, [sample, shown]);

  if (!sample) return null;
  const length = Math.max(sample.totalLength * 0.12, 2);
  return SEGMENT_OFFSETS.map((offset, index) => {
    const from = ((phase + offset) % 1) * sample.totalLength;
    const [tail, head] = [pointAtLength(sample, from), pointAtLength(sample, from + length)];
    const gradientId = `${id}-${index}`;
    return (
      <g key={offset}>
        <linearGradient
          id={gradientId}
          gradientUnits="userSpaceOnUse"
          x1={tail.x}
          y1={tail.y}
          x2={head.x}
          y2={head.y}
        >
          {STOPS.map((stop) => (
            <stop key={stop.offset} {...stop} />
          ))}
        </linearGradient>
        <path d={flowSegmentPath(sample, from, length)} stroke={`url(#${gradientId})`} strokeWidth={5} />
      </g>
    );
  });
});
