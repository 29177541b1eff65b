import { Play } from 'lucide-react';
import { useState } from 'react';
import { useShown } from '../../base/shown';
import { Button } from '../../ui/Button';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { MediaPlayer } from '../../ui/MediaPlayer';
import { StatusLine } from '../../ui/StatusLine';
import page from '../DigitalHumanPage.module.css';
import { GENDERS, groupVoices, voiceDescription, voiceLanguageOptions } from '../options/groupVoices';
import type { DigitalHumanVoice } from '../options/readOptions';

const GENDER_OPTIONS = [
  { value: '', label: '全部性别' },
  ...Object.entries(GENDERS).map(([value, label]) => ({ value, label })),
];

interface VoiceBrowserProps {
  /** By voice id. */
  previews: ReadonlyMap<string, string>;
  voices: readonly DigitalHumanVoice[];
  voiceId: string;
  onSelect: (voiceId: string) => void;
}

export function VoiceBrowser({ previews, voices, voiceId, onSelect }: VoiceBrowserProps) {
  const [query, setQuery] = useState('');
  const [language, setLanguage] = useState('');
  const [gender, setGender] = useState('');
  const [playing, setPlaying] = useState<DigitalHumanVoice | null>(null);
  const shown = useShown();
  if (playing && !shown) setPlaying(null);

  const groups = groupVoices(voices, query, language, gender);
  const listed = groups.flatMap(({ items }) => items);
  const chosen = voices.find(({ id }) => id === voiceId);
  const select = ({ id }: DigitalHumanVoice) => {
    onSelect(id);
    setQuery('');
  };
  const play = (voice: DigitalHumanVoice) => {
    onSelect(voice.id);
    setPlaying(voice);
  };
  return (
    <>
      <LabeledInputField
        label="搜索音色"
        placeholder="搜索音色名称、风格或语言"
        value={query}
        onChange={setQuery}
      />
      <div className={page.pair}>
        <LabeledSelectField
          label="语言"
          options={[{ value: '', label: '全部语言' }, ...voiceLanguageOptions(voices)]}
          value={language}
          onChange={setLanguage}
        />
        <LabeledSelectField label="性别" options={GENDER_OPTIONS} value={gender} onChange={setGender} />
      </div>
      <fieldset className={page.voices} aria-label="可选音色">
        {groups.length === 0 && <small>没有匹配的音色。</small>}
        {groups.map(({ title, items }) => (
          <div key={title}>
            <small>{title}</small>
            {items.map((voice) => (
              <div key={voice.id} className={page.voice}>
                <button type="button" aria-pressed={voice.id === voiceId} onClick={() => select(voice)}>
                  {voice.name} <small>{voiceDescription(voice)}</small>
                </button>
                {previews.has(voice.id) ? (
                  <Button
                    look="quiet"
                    size="small"
                    icon={Play}
                    aria-label={`试听 ${voice.name}`}
                    onClick={() => play(voice)}
                  >
                    试听
                  </Button>
                ) : (
                  <small>待生成试听</small>
                )}
              </div>
            ))}
          </div>
        ))}
      </fieldset>
      {/* The filters look like settings, but change only the list. */}
      {chosen && !listed.includes(chosen) && (
        <StatusLine message={`仍会用“${chosen.name}”配音，筛选不会更换音色。`} tone="warning" />
      )}
      <div className={page.row}>
        <small>
          {listed.length} 个音色
          {previews.size > 0 && ` · ${previews.size} 个可免费试听`}
        </small>
        {playing && <small>正在试听：{playing.name}</small>}
      </div>
      {playing && <MediaPlayer kind="audio" label="音色试听" autoPlay src={previews.get(playing.id)} />}
    </>
  );
}
