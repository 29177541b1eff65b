/*
 * Offers paid tools that work on an uploaded video: enlarging, blurring subtitles and separating
 * sound. A client first prepares an asset, which probes the file and quotes each offer, and then
 * submits the preparation's id with a tool and a resolution. The preparation keeps the probed
 * source, so submit can build its order without waiting for files, as acceptVideo requires. Quotes
 * and orders use the same price function on the same source, so their prices agree. Jobs are
 * ordinary tasks, told apart by their query prefix.
 */
import { randomUUID } from 'node:crypto';
import type { Route, SignedInCall } from '../http/Call';
import { text, whole } from '../http/read';
import { Refusal } from '../http/refusals';
import { queryTask } from '../routes/queryTask';
import type { Account } from '../state/Accounts';
import type { OwedFile } from '../state/Files';
import { type Hundredths, toPoints } from '../state/points';
import { subjectState } from '../state/subjectState';
import { resultUrls, type Task } from '../state/Task';
import { acceptVideo } from './acceptVideo';
import { jobFacts } from './jobFacts';
import { filteredSound, filteredVideo, readSourceVideo, type SourceVideo } from './sourceVideo';
import { uploadAliases } from './uploadAliases';
import { processingOrder } from './videoOrder';

const prefix = '/client/video/tools';
const jobsPath = `${prefix}/jobs`;
const preparationLifeMs = 24 * 3_600_000;

/**
 * `files` only describes the results. Their order matters, because jobReply labels outputs by
 * position.
 */
interface Offer {
  tool: string;
  resolution: string;
  perSecond: Hundredths;
  files(source: SourceVideo): OwedFile[];
}

/**
 * The price grows with the position in this table: at 10 hundredths per second, 1080p costs 10, 2k
 * costs 20 and 4k costs 30. Reordering the entries would change the prices.
 */
const enhanceOffers = (tool: string, perSecond: Hundredths): Offer[] =>
  Object.entries({ '1080p': 1080, '2k': 1440, '4k': 2160 }).map(([resolution, shortSide], index) => ({
    tool,
    resolution,
    perSecond: perSecond * (index + 1),
    // `increase` makes the picture cover a square of this side, so the shorter side gets exactly
    // that length: 1920x1080 becomes 2560x1440 for 2k.
    files: (source) => [
      filteredVideo(source, `scale=${shortSide}:${shortSide}:force_original_aspect_ratio=increase`),
    ],
  }));

/**
 * The filter copies the lowest fifth of the picture, blurs it and lays it back in place. At a
 * height of 1080 that is the 216 rows from 864 down.
 */
const eraseOffer = (tool: string, perSecond: Hundredths): Offer => ({
  tool,
  resolution: 'source',
  perSecond,
  // Blurs the band where subtitles stand.
  files: (source) => [
    filteredVideo(source, 'split[a][b];[b]crop=iw:ih/5:0:ih*4/5,gblur=sigma=20[c];[a][c]overlay=0:H-h'),
  ],
});

const offers: Offer[] = [
  ...enhanceOffers('enhance_fast', 10),
  ...enhanceOffers('enhance_standard', 20),
  eraseOffer('erase_standard', 10),
  eraseOffer('erase_refined', 30),
  {
    tool: 'separate_voice',
    resolution: 'source',
    perSecond: 5,
    // Voice first, then background: `kinds` in jobReply has the same order, and swapping one alone
    // would mislabel the sounds.
    files: (source) => [
      filteredSound(source, 'voice', 'highpass=f=300'),
      filteredSound(source, 'background', 'lowpass=f=300'),
    ],
  },
];

interface Preparation {
  id: string;
  owner: Account;
  clientRequestId: string;
  source: SourceVideo;
  createdAt: number;
}

const preparations = subjectState((): Preparation[] => []);

export const toolRoutes: Route[] = [
  ...uploadAliases(prefix),
  {
    method: 'GET',
    path: `${prefix}/capabilities`,
    form: 'wrappable',
    handle: () => ({ tools: offers.map(offerFacts) }),
  },
  { method: 'POST', path: `${prefix}/prepare`, form: 'wrappable', handle: prepare },
  {
    method: 'GET',
    path: `${prefix}/preparations/:id`,
    form: 'wrappable',
    handle: (call) => preparationReply(findPreparation(call, call.params.id)),
  },
  { method: 'POST', path: `${prefix}/submit`, form: 'wrappable', kind: 'submit', handle: submit },
  {
    method: 'GET',
    path: `${jobsPath}/:taskId`,
    form: 'wrappable',
    kind: 'task',
    handle: (call) => jobReply(queryTask(call)),
  },
  { method: 'GET', path: jobsPath, form: 'wrappable', handle: listJobs },
];

function offerFacts({ tool, resolution, perSecond }: Offer) {
  return { tool, resolution, points_per_second: String(toPoints(perSecond)) };
}

/**
 * Charges whole seconds and at least one. At 20 hundredths per second, 7.6 seconds cost 8 * 20 =
 * 160 hundredths.
 */
const priceOf = ({ perSecond }: Offer, { seconds }: SourceVideo): Hundredths =>
  perSecond * Math.round(Math.max(1, seconds));

/**
 * An unknown id, another account's preparation and an expired one get the same refusal. At exactly
 * 24 hours a preparation still works.
 */
function findPreparation({ state, account }: SignedInCall, id: unknown): Preparation {
  const found = preparations(state).find((each) => each.id === id && each.owner === account);
  if (!found || state.clock.now() - found.createdAt > preparationLifeMs)
    throw new Refusal('unknownRecord', `no preparation ${id}`);
  return found;
}

async function prepare(call: SignedInCall) {
  const { state, account, body, entry } = call;
  const { clientRequestId } = entry;
  if (!clientRequestId) throw new Refusal('badRequest', 'no client_request_id');
  const source = await readSourceVideo(call, state.uploads.assets.get(text(body.asset_id))?.url ?? '');
  // Nothing waits between this search and the push below, so two simultaneous calls with one
  // request id cannot both add a preparation. An await in between would allow that.
  const all = preparations(state);
  const earlier = all.find((each) => each.owner === account && each.clientRequestId === clientRequestId);
  // A repeat gets the first preparation with its first expiry time; it does not extend its life.
  if (earlier) return preparationReply(earlier);
  const preparation = {
    id: `prep_${randomUUID()}`,
    owner: account,
    clientRequestId,
    source,
    createdAt: state.clock.now(),
  };
  all.push(preparation);
  return preparationReply(preparation);
}

function preparationReply({ id, clientRequestId, source, createdAt }: Preparation) {
  const { seconds, width, height, fps } = source;
  return {
    preparation_id: id,
    client_request_id: clientRequestId,
    status: 'ready',
    metadata: { duration_seconds: seconds, width, height, fps },
    quotes: offers.map((offer) => ({
      ...offerFacts(offer),
      points: String(toPoints(priceOf(offer, source))),
    })),
    created_at: new Date(createdAt).toISOString(),
    expires_at: new Date(createdAt + preparationLifeMs).toISOString(),
  };
}

function submit(call: SignedInCall) {
  const { body } = call;
  // The callback runs for new submissions only, so a repeat still gets its task after the
  // preparation has expired. A refusal thrown inside it leaves no task behind.
  const task = acceptVideo(call, () => {
    const { source } = findPreparation(call, body.preparation_id);
    const offer = offers.find(({ tool, resolution }) => tool === body.tool && resolution === body.resolution);
    if (!offer) throw new Refusal('badRequest', 'no such tool at this resolution');
    const order = processingOrder(`video_${offer.tool}`, offer.files(source), priceOf(offer, source));
    return { id: `vtool_${randomUUID()}`, queryPrefix: jobsPath, ...order };
  });
  return jobReply(task);
}

/**
 * The tool and resolution come from the stored request, as the task keeps no fields of its own for
 * them here.
 */
function jobReply(task: Task) {
  const { preparation_id, tool, resolution } = task.request;
  const isSound = tool === 'separate_voice';
  const kinds = isSound
    ? [
        { kind: 'voice', label: '人声' },
        { kind: 'background', label: '背景音' },
      ]
    : [{ kind: 'video', label: '处理后视频' }];
  const urls = resultUrls(task);
  // The label goes by the place among all outputs, not among the deliverable ones. If only the
  // second sound has a result URL, it is still called background.
  const outputs = task.outputs.flatMap(({ url }, index) =>
    urls.includes(url) ? [{ ...kinds[index], url }] : [],
  );
  return {
    ...jobFacts(task),
    preparation_id,
    tool,
    resolution,
    outputs,
    video_url: isSound ? null : (urls[0] ?? null),
  };
}

/** Newest first. A cursor is a job's number, counted from the account's first job. */
function listJobs({ state, account, query }: SignedInCall) {
  // seenBy may answer more than the account's own tasks, hence the check of the owner.
  const jobs = state.tasks
    .seenBy(account)
    .filter(({ owner, queryPrefix }) => owner === account && queryPrefix === jobsPath);
  // With 5 jobs and a limit of 2, the first page holds jobs 5 and 4 and gives the cursor 4; the
  // next starts at index 6 - 4 = 2, which is job 3. Since numbers count from the oldest job, one
  // added in between shifts the index but not the page.
  const start = jobs.length + 1 - whole(query.before, jobs.length + 1, 1, jobs.length + 1);
  const end = start + whole(query.limit, 20, 1, 100);
  return {
    items: jobs.slice(start, end).map(jobReply),
    ...(end < jobs.length ? { next_cursor: jobs.length + 1 - end } : {}),
  };
}
