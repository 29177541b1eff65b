import { UserRefusal } from '../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../contracts/generation-v2/buildGenerationV2Body';
import { assertGenerationV2Quote } from '../../contracts/generation-v2/taskReceipts';
import { contentFieldText, recordText } from '../../contracts/values/fieldText';
import { formatExactPoints } from '../../contracts/values/points';
import { asPlainObject } from '../../contracts/values/records';
import { valuesOf } from '../../contracts/video/capabilityFields';
import { pointFromResponse, uploadedUrlFromResponse } from '../api/taskReply';
import { type UploadClient, uploadAssetFile } from '../api/uploads/uploadAssetFile';

/** The reply's own text is given untrimmed; otherwise its `data` record is asked. */
export function stringFieldFromReply(reply: unknown, keys: readonly string[]): string {
  const own = valuesOf(reply, keys).find((value) => contentFieldText(value) !== '');
  return own === undefined ? recordText(asPlainObject(reply).data, keys) : String(own);
}

/** Throws when the quote doesn't fit the request. */
export function quoteFingerprintAndPoints(
  reply: unknown,
  body: unknown,
): { fingerprint: string; points: number } {
  const quote = assertGenerationV2Quote(reply, buildGenerationV2Body(body, 'quote'));
  return { fingerprint: quote.quote_fingerprint, points: Number(quote.estimated_points) };
}

export function withChargedPointsNote(reply: unknown, message: string): string {
  const points = pointFromResponse(reply, ['charged_points', 'chargedPoints']);
  return points ? `${message}，实际扣点 ${formatExactPoints(points)} 点` : message;
}

export async function uploadMaterialReference(
  client: UploadClient,
  file: File,
  kind: string,
  respectDirectSizeLimits = false,
): Promise<{ asset_id?: string; url?: string }> {
  const uploaded = await uploadAssetFile(client, file, kind, { respectDirectSizeLimits });
  const assetId = stringFieldFromReply(uploaded, ['asset_id', 'assetId', 'id']);
  const url = uploadedUrlFromResponse(undefined, uploaded);
  if (!assetId && !url) throw new UserRefusal('素材上传完成后未返回可用引用');
  return { ...(assetId ? { asset_id: assetId } : {}), ...(url ? { url } : {}) };
}
