import type { PlainRecord } from '../../contracts/values/records';
import { formNumbers, parseSellingPoints, type StudioForm } from './studioForm';

export interface ScriptRequest {
  /** Without its id. */
  body: PlainRecord;
  /** Names what is asked for. Each upload of the same photo gets another address. */
  wish: string;
}

/** One request for each script of 生成文案. */
export function scriptRequests(form: StudioForm): ScriptRequest[] {
  const { productImage: image } = form;
  const count = formNumbers.count(form.count);
  return Array.from({ length: count }, (_, index) => {
    const variation = count > 1 ? `请生成第 ${index + 1} 条不同角度的口播文案，避免和同批其他文案重复。` : '';
    const body = {
      script_type: form.scriptType,
      target_platform: form.platform,
      product_name: form.productName.trim(),
      selling_points: parseSellingPoints(form.sellingPoints),
      ...(image.url && { product_image_url: image.url }),
      user_requirement: [form.requirement.trim(), variation].filter(Boolean).join('\n'),
      target_duration_seconds: formNumbers.duration(form.duration),
    };
    return { body, wish: JSON.stringify({ ...body, product_image_url: image.file }) };
  });
}

/** What a press asks for: the scripts that an unfinished order lacks, else all. `written` are those that it has. */
export function scriptsToWrite(form: StudioForm, written: ReadonlyMap<string, string>): ScriptRequest[] {
  const all = scriptRequests(form);
  const missing = all.filter(({ wish }) => !form.drafts.some(({ text }) => text === written.get(wish)));
  return missing.length > 0 ? missing : all;
}
