import { clamp } from '../../contracts/values/clamp';
import { emotionsForVoice } from './options/groupVoices';
import type { DigitalHumanOptions } from './options/readOptions';
import { type DigitalHumanTask, taskOutcome } from './tasks/DigitalHumanTask';
import type { TaskRequest } from './tasks/TaskSubmitter';
import type { TrackerState } from './tasks/TaskTracker';

export interface ScriptDraft {
  /** Unique among the drafts. */
  readonly text: string;
  readonly source: 'ai' | 'manual';
}

const NO_PICTURE = { url: '', name: '', file: '' };

/** What the user enters to have scripts written and rewritten. Numbers are kept as typed. */
const NO_WISHES = {
  scriptType: '带货',
  platform: '抖音',
  productName: '',
  sellingPoints: '',
  productImage: NO_PICTURE,
  requirement: '',
  duration: '30',
  count: '1',
  instruction: '更口语化，加强前三秒钩子',
};

/** Everything that the user enters in the three steps. */
export const EMPTY_FORM = {
  ...NO_WISHES,
  script: '',
  drafts: [] as readonly ScriptDraft[],
  voiceId: '',
  emotionId: '',
  speed: '1',
  volume: '1',
  audioIds: [] as readonly string[],
  photo: NO_PICTURE,
  photoPassed: null as boolean | null,
  ratio: '',
  subtitles: true,
  subtitleStyle: '',
  authorized: false,
};

export type StudioForm = Readonly<typeof EMPTY_FORM>;

/** An empty form with the wishes of this one. */
export const withWishesOf = (form: StudioForm): StudioForm => ({
  ...EMPTY_FORM,
  ...Object.fromEntries(Object.entries(form).filter(([field]) => field in NO_WISHES)),
});

const DRAFT_LIMIT = 100;

/** The value that each number field stands for. */
export const formNumbers = {
  duration: (text: string) => (Number(text) > 0 ? clamp(Math.round(Number(text)), 5, 120) : 30),
  count: (text: string) => clamp(Math.round(Number(text)) || 1, 1, 10),
  speed: (text: string) => clamp(Number(text) || 1, 0.5, 2),
  volume: (text: string) => clamp(Number(text) || 1, 0.2, 2),
};

export const parseSellingPoints = (text: string): string[] =>
  text
    .split(/[\r\n,，;；]+/)
    .map((point) => point.trim())
    .filter(Boolean)
    .slice(0, 12);

/** Puts the texts first; an earlier draft with the same text gives way. */
export function withDrafts(
  drafts: readonly ScriptDraft[],
  texts: readonly string[],
  source: ScriptDraft['source'],
): ScriptDraft[] {
  const added = [...new Set(texts)].map((text) => ({ text, source }));
  return [...added, ...drafts.filter(({ text }) => !texts.includes(text))].slice(0, DRAFT_LIMIT);
}

export const scriptsForVoicing = ({ drafts, script }: StudioForm): string[] =>
  drafts.length > 0 ? drafts.map(({ text }) => text) : [script.trim()].filter(Boolean);

/** As the page lists them: the newest of each text, in the order of the texts, then the others. */
export function listedAudios(form: StudioForm, audios: readonly DigitalHumanTask[]): DigitalHumanTask[] {
  const newest = scriptsForVoicing(form).flatMap(
    (text) => audios.find(({ script }) => script === text) ?? [],
  );
  return [...new Set([...newest, ...audios])];
}

const isVoicedAs =
  ({ body }: TaskRequest) =>
  (audio: DigitalHumanTask): boolean =>
    taskOutcome(audio) !== 'failed' &&
    audio.script === body.script_text &&
    audio.voiceId === body.voice_id &&
    audio.emotionId === (body.emotion_id ?? '') &&
    (Number(audio.speed) || 1) === body.speed &&
    (Number(audio.volume) || 1) === body.volume;

/** Whether an audio says a text of the form, as the form would have it voiced now. */
export function isOfForm(form: StudioForm, audio: DigitalHumanTask): boolean {
  const scripts = scriptsForVoicing(form);
  if (scripts.length === 0) return true;
  const isListed = [...scripts, form.script.trim()].includes(audio.script);
  return isListed && isVoicedAs(voiceRequest(form, audio.script))(audio);
}

/** What a press of 生成音频 does. */
export interface VoicePlan {
  /** The scripts without such an audio; all of them anew when each has one and none is being made. */
  asked: string[];
  isAnew: boolean;
  /** The audios of the other scripts. */
  kept: DigitalHumanTask[];
}

export function planVoices(form: StudioForm, audios: readonly DigitalHumanTask[]): VoicePlan {
  const scripts = scriptsForVoicing(form);
  const made = scripts.map((script) => audios.filter(isVoicedAs(voiceRequest(form, script))));
  const missing = scripts.filter((_, place) => made[place]?.length === 0);
  const isBeingMade = made.flat().some((audio) => taskOutcome(audio) === 'unfinished');
  const isAnew = scripts.length > 0 && missing.length === 0 && !isBeingMade;
  return isAnew ? { asked: scripts, isAnew, kept: [] } : { asked: missing, isAnew, kept: made.flat() };
}

/** Whether a video says the same in the same voice. Its photo can't tell: each upload gets another address. */
export const isFilmed = (audio: DigitalHumanTask, { video: videos, earlier }: TrackerState): boolean =>
  [...videos, ...earlier].some(
    (video) =>
      video.script === audio.script && video.voiceId === audio.voiceId && taskOutcome(video) !== 'failed',
  );

/** Replaces each choice that the service doesn't offer with its first one. Without voices, nothing can be ordered. */
export function withOfferedChoices(form: StudioForm, options: DigitalHumanOptions): StudioForm {
  if (options.voices.length === 0) return form;
  const offered = (list: readonly { id: string }[], id: string) =>
    (list.find((entry) => entry.id === id) ?? list[0])?.id ?? '';
  const voiceId = offered(options.voices, form.voiceId);
  return {
    ...form,
    voiceId,
    emotionId: offered(emotionsForVoice(options, voiceId), form.emotionId),
    ratio: form.ratio || options.aspectRatios[0] || '9:16',
    subtitleStyle: offered(
      options.subtitleStyles.filter(({ enabled }) => enabled),
      form.subtitleStyle,
    ),
  };
}

export const voiceRequest = (form: StudioForm, script: string): TaskRequest => ({
  body: {
    script_text: script,
    voice_id: form.voiceId,
    speed: formNumbers.speed(form.speed),
    volume: formNumbers.volume(form.volume),
    ...(form.emotionId && { emotion_id: form.emotionId }),
  },
});

export function videoRequest(form: StudioForm, audio: DigitalHumanTask): TaskRequest {
  const recorded = (name: 'speed' | 'volume', least: number) => {
    const value = Number(audio[name]);
    return value >= least && value <= 2 ? value : formNumbers[name](form[name]);
  };
  // The form's emotion may be one that another voice has.
  const emotionId = audio.emotionId || (audio.voiceId === form.voiceId ? form.emotionId : '');
  return {
    audioTaskId: audio.id,
    photoFile: form.photo.file,
    body: {
      script: audio.script,
      script_text: audio.script,
      voice_id: audio.voiceId,
      speed: recorded('speed', 0.5),
      volume: recorded('volume', 0.1),
      ...(emotionId && { emotion_id: emotionId }),
      avatar_image_url: form.photo.url,
      aspect_ratio: form.ratio,
      subtitle_enabled: form.subtitles,
      subtitle_style: form.subtitles ? form.subtitleStyle : '',
      authorization_confirmed: true,
    },
  };
}
