/*
 * Holds the menu of choices and prices that the digital human's `/options` route returns as it
 * stands. The voices are rows that become objects on loading, and the ratios come from
 * `talkingFiles`, so a size added there is offered here too.
 */
import { aspectRatios } from './talkingFiles';

const voices = [
  ['news_female', '新闻女声', 'female', '沉稳', 'zh-CN'],
  ['sweet_female', '甜美女声', 'female', '亲切', 'zh-CN'],
  ['warm_male', '温润男声', 'male', '温和', 'zh-CN'],
  ['lively_female', '活力带货', 'female', '明快', 'zh-CN'],
  ['deep_male', '质感旁白', 'male', '低沉', 'zh-CN'],
  ['cantonese_female', '粤语导购', 'female', '自然', 'zh-HK'],
  ['english_male', '英文讲解', 'male', '清晰', 'en'],
];

/**
 * `writeScript` charges by `script_generate_points`, but `videoPrice` counts a point a second
 * without reading `video_points_per_second`, so those two must change together.
 */
export const digitalHumanOptions = {
  enabled: true,
  script_enabled: true,
  avatar_check_enabled: true,
  estimate_enabled: true,
  video_generation_enabled: true,
  voice_list: voices.map(([voice_id, name, gender, style, language], sort_order) => ({
    voice_id,
    name,
    gender,
    style,
    language,
    sort_order,
    enabled: true,
  })),
  emotion_list: [
    { emotion_id: 'calm', name: '平静', enabled: true },
    { emotion_id: 'happy', name: '愉快', enabled: true },
  ],
  subtitle_styles: [
    { id: 'clean_white', name: '简洁白字', enabled: true },
    { id: 'black_bar', name: '黑底白字', enabled: true },
  ],
  aspect_ratios: aspectRatios,
  script_limits: { min_chars: 10, max_chars: 800, recommended_chars: 200 },
  billing_rules: {
    script_generate_points: 0.2,
    tts_chars_per_unit: 100,
    tts_points_per_unit: 0.5,
    video_points_per_second: 1,
  },
};
