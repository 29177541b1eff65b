/*
 * Turns a loosely shaped service reply into options with fixed fields and defaults. `readOptions`
 * lays the reply's `data` over its own fields, then passes that view to one parser each for
 * voices, emotions, subtitle styles and billing rules. Field names are tried in several spellings,
 * and the exported types are derived from what the parsers return, so a change to a returned
 * object changes the types too.
 */
import { bothCases, firstPresentValue, recordText, textList } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord, recordsIn } from '../../../contracts/values/records';
import { laidOver, readReplyBool, readReplyNumber, readReplyText } from '../replyReaders';

const NAME = ['name', 'label', 'title'];

/**
 * Text is split at either comma, so 'happy，sad' gives two ids; other values go to `textList` as
 * they are.
 */
const idList = (value: unknown): string[] =>
  textList(typeof value === 'string' ? value.split(/[,，]/) : value);

/**
 * A voice without a name shows its id. One without a sort order gets 1000 and so comes after
 * voices with smaller numbers. The gender is lowercased because `GENDERS` and the filters compare
 * lowercase keys.
 */
const readVoice = (voice: PlainRecord) => {
  const id = recordText(voice, ['voice_id', 'voiceId', 'id']);
  return {
    id,
    name: recordText(voice, NAME, id),
    gender: recordText(voice, ['gender']).toLowerCase(),
    style: recordText(voice, ['style']),
    language: recordText(voice, ['language']),
    languageName: recordText(voice, bothCases('language_name')),
    sortOrder: readReplyNumber(voice, bothCases('sort_order'), 1000),
    supportedEmotionIds: idList(voice.supported_emotions ?? voice.supportedEmotions),
  };
};

export type DigitalHumanVoice = ReturnType<typeof readVoice>;

/**
 * Just a literal false switches an entry off; a missing field or the text 'false' leaves it on.
 */
const isEnabled = (entry: PlainRecord): boolean => entry.enabled !== false;

/** The enabled voices, sorted. */
const parseVoiceList = (view: PlainRecord): DigitalHumanVoice[] =>
  recordsIn(firstPresentValue(view, bothCases('voice_list', 'voices')))
    .filter(isEnabled)
    .map(readVoice)
    .filter(({ id }) => id)
    .sort((a, b) => a.sortOrder - b.sortOrder || a.name.localeCompare(b.name, 'zh-Hans-CN'));

/** The enabled emotions. Empty `voiceIds` mean every voice. */
function parseEmotionList(view: PlainRecord) {
  const list = firstPresentValue(
    view,
    bothCases('emotion_list', 'emotions', 'emotion_options', 'voice_emotions'),
  );
  // A plain list such as ['calm', 'happy'] holds no records, so each text becomes a record with
  // that id and then takes the same path as the others.
  const records: PlainRecord[] =
    recordsIn(list).length > 0 ? recordsIn(list) : textList(list).map((id) => ({ id }));
  // Entries without an id are dropped, because voices and emotions are matched by id.
  return records.filter(isEnabled).flatMap((emotion) => {
    const id = recordText(emotion, ['emotion_id', 'emotionId', 'id', 'emotion', 'value', 'key']);
    return id
      ? [{ id, name: recordText(emotion, NAME, id), voiceIds: idList(emotion.voice_ids ?? emotion.voiceIds) }]
      : [];
  });
}

/**
 * Stands in when the reply lists no style records.
 */
const BUILT_IN_STYLES = [
  { id: 'clean_white', name: '简洁白字' },
  { id: 'black_bar', name: '黑底白字' },
  { id: 'ecommerce', name: '电商口播' },
];

function parseSubtitleStyles(view: PlainRecord) {
  const listed = recordsIn(view.subtitle_styles ?? view.subtitleStyles);
  // Unlike voices and emotions, a disabled style stays in the list with its flag. A style without
  // an id is numbered by position, so the first becomes 'subtitle_1'.
  return (listed.length > 0 ? listed : BUILT_IN_STYLES).map((style, index) => {
    const id = recordText(style, ['id', 'style_id', 'styleId'], `subtitle_${index + 1}`);
    return { id, name: recordText(style, NAME, id), enabled: isEnabled(style) };
  });
}

function readDigitalHumanBillingRules(rules: unknown) {
  // The fallback also applies when the value found is not a finite number.
  const read = (fallback: number, ...names: string[]) =>
    readReplyNumber(rules, bothCases(...names), fallback);
  // `ttsCharsPerUnit` is a divisor in `localTtsPoints`, so it is kept a whole number of at least
  // 1: a reply of 0.3 would round to 0 and becomes 1.
  return {
    scriptGeneratePoints: read(
      0.2,
      'script_generate_points',
      'script_generation_points',
      'script_points_per_task',
    ),
    ttsCharsPerUnit: Math.max(
      1,
      Math.round(
        read(
          200,
          'tts_chars_per_unit',
          'tts_chars_per_step',
          'audio_chars_per_unit',
          'audio_chars_per_point',
        ),
      ),
    ),
    ttsPointsPerUnit: read(
      0.5,
      'tts_points_per_unit',
      'tts_points_per_step',
      'audio_points_per_unit',
      'tts_points_per_200_chars',
    ),
    /** NaN when the service names none. */
    videoPointsPerSecond: read(Number.NaN, 'video_points_per_second', 'video_points_per_sec'),
  };
}

export type DigitalHumanBillingRules = ReturnType<typeof readDigitalHumanBillingRules>;

/** What the service offers. Without a reply, everything but video generation counts as switched on. */
export function readOptions(reply: unknown) {
  const view = laidOver(reply);
  // A switch is on unless one of its spellings is literally false, so a missing field means on.
  const isOn = (name: string) => bothCases(name).every((key) => view[key] !== false);
  const limits = asPlainObject(view.script_limits ?? view.scriptLimits);
  // `received` is false for null alone; undefined counts as received. `videoEnabled` works the
  // other way round from `isOn`: it needs a literal true.
  return {
    received: reply !== null,
    enabled: isOn('enabled'),
    reason: readReplyText(reply, bothCases('unavailable_reason', 'message')),
    scriptEnabled: isOn('script_enabled'),
    avatarCheckEnabled: isOn('avatar_check_enabled'),
    estimateEnabled: isOn('estimate_enabled'),
    videoEnabled: readReplyBool(reply, bothCases('video_generation_enabled')),
    voices: parseVoiceList(view),
    emotions: parseEmotionList(view),
    subtitleStyles: parseSubtitleStyles(view),
    aspectRatios: textList(view.aspect_ratios ?? view.aspectRatios),
    minChars: readReplyNumber(limits, ['min_chars'], 50),
    maxChars: readReplyNumber(limits, ['max_chars'], 800),
    recommendedChars: readReplyNumber(limits, ['recommended_chars'], 300),
    rules: readDigitalHumanBillingRules(firstPresentValue(view, bothCases('billing_rules', 'pricing'))),
  };
}

export type DigitalHumanOptions = ReturnType<typeof readOptions>;
