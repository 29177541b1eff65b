import { expect, test } from 'vitest';
import { Refusal, type RefusalName, refusals } from './refusals';

/** The client rewords a message when it finds one of these anywhere in the reply, keys and codes included. */
const rewordedAnywhere =
  /network|fetch failed|time-?out|超时|rate|too many|频繁|validation|unauthorized|upload|上传|device.*(other|kicked|offline|replac)/;
/** And one of these in the sentence. */
const rewordedInSentence =
  /upstream|provider|model|上游|线路|模型|quota|balance|point|charged|额度|余额|扣点|permission|forbidden|权限|workspace|工作区|output count|输出张数|未开通|未配置|不可用/;

/** Refusals that are meant to be reworded, by the word that does it. */
const wanted: Partial<Record<RefusalName, string>> = {
  assetUnknown: 'upload',
  tooOften: '频繁',
  pointsShort: '余额',
  mainPointsShort: '余额',
  limitReached: '额度',
};

test.each(Object.keys(refusals) as RefusalName[])('%s keeps its own wording in the client', (name) => {
  const { body } = new Refusal(name);
  const found =
    rewordedAnywhere.exec(JSON.stringify(body).toLowerCase()) ??
    rewordedInSentence.exec(String(body.detail).toLowerCase());
  expect(found?.[0]).toBe(wanted[name]);
});
