/*
 * Prepares the voice list for choosing: descriptions, language options, titled groups and the
 * emotions that fit a voice. `groupVoices` filters first and then hands out the remaining voices
 * group by group, so the order of the groups decides where a voice lands. The language names serve
 * both the labels and the sorting of the options.
 */
import type { DigitalHumanOptions, DigitalHumanVoice } from './readOptions';

/** The first five are also the order of the language filter. */
const LANGUAGES: Record<string, string> = {
  'zh-CN': '中文普通话',
  'zh-HK': '粤语',
  en: '英文',
  ja: '日文',
  ko: '韩文',
  es: '西班牙语',
  pt: '葡萄牙语',
  fr: '法语',
  de: '德语',
  it: '意大利语',
  ru: '俄语',
  th: '泰语',
  vi: '越南语',
  id: '印尼语',
  hi: '印地语',
};
export const GENDERS: Record<string, string> = { female: '女声', male: '男声', neutral: '中性' };
/**
 * Also the order within the group, because `groupVoices` goes through these names first and looks
 * up the voices for each.
 */
const RECOMMENDED = [
  '少女音色',
  '御姐音色',
  '成熟女性音色',
  '甜美女性音色',
  '新闻女声',
  '播报男声',
  '温润男声',
  '甜美女声',
];

function voiceLanguageLabel({ language, languageName }: DigitalHumanVoice): string {
  // Brackets and spaces go, so '中文 (普通话)' becomes '中文普通话'; Cantonese gets its short name instead.
  const name = languageName === '中文 (粤语)' ? '粤语' : languageName.replace(/[()（）\s]/g, '');
  return name || LANGUAGES[language] || language || '未知语言';
}

/**
 * A gender missing from `GENDERS` or an empty style is left out together with its separator.
 */
export const voiceDescription = (voice: DigitalHumanVoice): string =>
  [GENDERS[voice.gender], voice.style, voiceLanguageLabel(voice)].filter(Boolean).join(' · ');

export function voiceLanguageOptions(
  voices: readonly DigitalHumanVoice[],
): { value: string; label: string }[] {
  // The first five codes get 1 to 5. Another code gives -1 + 1 = 0, which `||` turns into 99, so
  // those follow and are sorted by label.
  const rank = (code: string) => Object.keys(LANGUAGES).slice(0, 5).indexOf(code) + 1 || 99;
  // Keeps the first voice of each language by identity, and that voice supplies the label. Voices
  // without a language yield no option.
  return voices
    .filter((voice) => voice.language && voices.find(({ language }) => language === voice.language) === voice)
    .map((voice) => ({ value: voice.language, label: voiceLanguageLabel(voice) }))
    .sort((a, b) => rank(a.value) - rank(b.value) || a.label.localeCompare(b.label, 'zh-Hans-CN'));
}

const voiceMatchesSearch = ({ name, style, languageName }: DigitalHumanVoice, query: string): boolean =>
  [name, style, languageName].some((text) => text.toLowerCase().includes(query.trim().toLowerCase()));

/** Each voice stands in the first group that takes it. */
export function groupVoices(
  voices: readonly DigitalHumanVoice[],
  query: string,
  language: string,
  gender: string,
) {
  const all = voices.filter(
    (voice) =>
      voiceMatchesSearch(voice, query) &&
      (!language || voice.language === language) &&
      (!gender || voice.gender === gender),
  );
  const mandarin = all.filter((voice) => voice.language === 'zh-CN');
  // Order matters: 中性 takes the Mandarin voices that are left, including those with no gender, and
  // 更多语言 takes the rest.
  const groups = {
    推荐口播: RECOMMENDED.flatMap((name) => all.filter((voice) => voice.name === name)),
    男声: mandarin.filter((voice) => voice.gender === 'male'),
    女声: mandarin.filter((voice) => voice.gender === 'female'),
    中性: mandarin,
    粤语: all.filter((voice) => voice.language === 'zh-HK'),
    更多语言: all,
  };
  // Shared by the groups. `add` returns the set, which is truthy, so the filter keeps a voice and
  // marks its id in one go; a second voice with the same id is dropped.
  const placed = new Set<string>();
  return Object.entries(groups)
    .map(([title, members]) => ({
      title,
      items: members.filter(({ id }) => !placed.has(id) && placed.add(id)),
    }))
    .filter(({ items }) => items.length > 0);
}

/**
 * Voice and emotion must both allow the pair, and an empty list allows everything. For an unknown
 * voice id the emotion's own list decides alone.
 */
export function emotionsForVoice({ emotions, voices }: DigitalHumanOptions, voiceId: string) {
  const supported = voices.find(({ id }) => id === voiceId)?.supportedEmotionIds ?? [];
  const allows = (list: readonly string[], id: string) => list.length === 0 || list.includes(id);
  return emotions.filter(({ id, voiceIds }) => allows(supported, id) && allows(voiceIds, voiceId));
}
