/*
 * Words the prices from the billing rules and works out locally what voicing a text would cost.
 */
import { formatExactPoints } from '../../../contracts/values/points';
import type { DigitalHumanBillingRules as Rules } from './readOptions';

export const scriptPriceText = (rules: Rules): string =>
  `口播文案 ${formatExactPoints(rules.scriptGeneratePoints)} 点/次`;

export const ttsPriceText = (rules: Rules): string =>
  `正式音频每 ${rules.ttsCharsPerUnit} 字 ${formatExactPoints(rules.ttsPointsPerUnit)} 点`;

export const videoPriceText = ({ videoPointsPerSecond: rate }: Rules): string =>
  Number.isNaN(rate) ? '视频画面按服务端确认扣点' : `视频画面 ${formatExactPoints(rate)} 点/秒`;

/**
 * Counts UTF-16 units without whitespace, so an emoji can count as two.
 */
export const countScriptChars = (text: string): number => text.replace(/\s/g, '').length;

/**
 * A started unit is charged in full: with 200 characters and 0.5 points per unit, 201 characters
 * make 2 units and cost 1 point.
 */
export const localTtsPoints = (text: string, rules: Rules): number =>
  Math.ceil(countScriptChars(text) / rules.ttsCharsPerUnit) * rules.ttsPointsPerUnit;
