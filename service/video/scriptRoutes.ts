/*
 * Answers requests for scripts, material analyses, drafts and watermark lookups with sample texts,
 * and keeps some of the answers as documents. Handlers that store go through create, and those
 * that read or change a document go through find, which both look only among the caller's
 * documents of one kind. Documents are complete as soon as they are stored, so the task routes
 * return them without any waiting. The plain script and analysis routes store nothing.
 */
import { randomUUID } from 'node:crypto';
import type { Route, SignedInCall } from '../http/Call';
import { fields, text, whole } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Account } from '../state/Accounts';
import { checkReferences } from '../state/checkReferences';
import { subjectState } from '../state/subjectState';
import { videoFile } from './videoFile';

// Scripts, analyses, dictation and hidden watermarks. They are free of charge here, and their texts are samples.

type Fields = Record<string, unknown>;
type Kind = 'breakdown' | 'analysis' | 'scripts' | 'draft' | 'watermark';

/**
 * One list holds the documents of all accounts and kinds, so read it through `owned`, which
 * separates them.
 */
const documents = subjectState((): { owner: Account; kind: Kind; content: Fields }[] => []);

/**
 * Hands out the stored content objects themselves, not copies. The PATCH routes rely on this:
 * their Object.assign changes the stored document.
 */
const owned = ({ state, account }: SignedInCall, kind: Kind): Fields[] =>
  documents(state)
    .filter((each) => each.owner === account && each.kind === kind)
    .map(({ content }) => content);

/** Stores a document. A repeated client request id gets the first one. */
function create(call: SignedInCall, kind: Kind, content: () => Fields): Fields {
  // The client's request id becomes the document's id, so it also works in the GET paths. The same
  // id under another kind makes a separate document.
  const id = call.entry.clientRequestId ?? `${kind}_${randomUUID()}`;
  const earlier = owned(call, kind).find((each) => each.id === id);
  if (earlier) return earlier;
  // `content` runs only for a new document, and nothing is stored if it throws. `id` comes last so
  // that the content cannot replace it, which would break the search for repeats; `status` comes
  // first and could be replaced.
  const created = { status: 'completed', ...content(), id };
  documents(call.state).push({ owner: call.account, kind, content: created });
  return created;
}

/**
 * Another account's document and one of another kind get the same refusal as an id that does not
 * exist.
 */
function find(call: SignedInCall, kind: Kind): Fields {
  const found = owned(call, kind).find(({ id }) => id === call.params.id);
  if (!found) throw new Refusal('unknownRecord', `no ${kind} ${call.params.id}`);
  return found;
}

const route = (method: Route['method'], path: string, handle: (call: SignedInCall) => unknown): Route => ({
  method,
  path,
  form: 'wrappable',
  // The references in the body are checked before the handler runs, so handlers need no check of
  // their own.
  handle(call: SignedInCall) {
    checkReferences(call.state, call.account, call.body);
    return handle(call);
  },
});

function analysis({ body }: SignedInCall): Fields {
  // A missing list adds nothing and a single value counts as one: two images and one asset give 3.
  const materials = [body.image_refs, body.video_refs, body.assets].flatMap((list) => list ?? []);
  return { summary: `已分析 ${materials.length} 份素材`, selling_points: ['外观简洁', '使用方便'] };
}

/**
 * The prompt comes first, then the text ideas, and the fixed word is the last resort.
 */
function script({ body }: SignedInCall): Fields {
  const subject = text(body.prompt, ...[body.text_ideas].flat(), '商品');
  // The length of one of the three shots. Each shot's end is rounded from the same product as the
  // next one's start, so the ranges meet without gaps: 10 seconds give 0-3s, 3-7s and 7-10s.
  const length = whole(body.duration_seconds, 15, 3, 60) / 3;
  const shots = ['开场特写', '使用场景', '卖点收尾'].map((scene, index) => ({
    time_range: `${Math.round(index * length)}-${Math.round((index + 1) * length)}s`,
    visual: `${subject}，${scene}`,
    camera_motion: '缓慢推进',
    video_prompt: `${subject}，${scene}，自然光`,
  }));
  return { script: shots.map(({ visual }) => visual).join('\n'), shots };
}

/**
 * The link has to parse as a URL but is not opened. The result is a new two-second video with the
 * link as its prompt.
 */
function hiddenWatermarkResult({ state, account, body }: SignedInCall): Fields {
  const link = text(body.link);
  if (!URL.canParse(link)) throw new Refusal('badRequest', 'no link');
  return {
    link,
    result_url: state.files.promiseFile(account, videoFile({ prompt: link, ratio: '9:16', seconds: 2 })),
  };
}

const [SCRIPT, HELP] = ['/client/video-script', '/client/help-write'];

export const scriptRoutes: Route[] = [
  route('POST', `${SCRIPT}/analyze-images`, analysis),
  route('POST', `${SCRIPT}/analyze-assets`, analysis),
  route('POST', `${SCRIPT}/generate`, script),
  route('POST', `${SCRIPT}/breakdown-video`, (call) =>
    create(call, 'breakdown', () => ({ shot_info: script(call) })),
  ),
  route('GET', `${SCRIPT}/breakdown-video/:id`, (call) => find(call, 'breakdown')),
  route('PATCH', `${SCRIPT}/breakdown-video/:id`, (call) =>
    Object.assign(find(call, 'breakdown'), { shot_info: fields(call.body.breakdown) }),
  ),
  route('GET', '/client/video-creator/skills', () => ({
    skills: [{ id: 'product_showcase', name: '商品展示' }],
  })),

  route('POST', `${HELP}/estimate`, () => ({ allowed: true, estimated_points: 0 })),
  route('POST', `${HELP}/materials/analyze`, (call) =>
    create(call, 'analysis', () => ({ analysis: analysis(call) })),
  ),
  route('GET', `${HELP}/materials/tasks/:id`, (call) => find(call, 'analysis')),
  route('PATCH', `${HELP}/materials/:id`, (call) =>
    Object.assign(find(call, 'analysis'), { analysis: call.body }),
  ),
  route('POST', `${HELP}/scripts/generate`, (call) =>
    create(call, 'scripts', () => ({ scripts: [script(call)] })),
  ),
  route('GET', `${HELP}/scripts/tasks/:id`, (call) => find(call, 'scripts')),
  route('POST', `${HELP}/drafts`, (call) => create(call, 'draft', () => ({ draft: call.body }))),
  route('GET', `${HELP}/drafts`, (call) => ({ items: owned(call, 'draft') })),
  route('GET', `${HELP}/drafts/:id`, (call) => find(call, 'draft')),

  route('POST', '/api/watermark/hidden/query', (call) =>
    create(call, 'watermark', () => hiddenWatermarkResult(call)),
  ),
  route('GET', '/api/watermark/hidden/requests/:id', (call) => find(call, 'watermark')),

  {
    ...route('POST', '/client/voice/transcribe', async ({ state, body }) => {
      // The recording has to be a file of this service, but its sound is not read: the text is the
      // same for each one.
      if (!(await state.files.pathOf(text(body.file_url)))) throw new Refusal('assetUnknown', 'no recording');
      return { text: '把保温杯放在清晨的窗边' };
    }),
    form: 'bare',
  },
];
