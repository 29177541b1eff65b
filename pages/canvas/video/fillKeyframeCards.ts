import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { asPlainObject } from '../../../contracts/values/records';
import { isNodeBusy, nodeDownloadUrl } from '../document/canvasNodes';
import {
  type KeyframeSet,
  keyframeSets,
  pictureIndex,
  runPictures,
  type SetCard,
} from '../document/keyframeSets';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';

/** A change on another computer refuses an attempt, but not the next one. */
const MOST_ATTEMPTS = 3;

const hasPictures = ({ node }: SetCard): boolean => runPictures(node.current_payload).length > 0;

const isStored = ({ node }: SetCard): boolean => node.editor_state.canvas_derivative_set !== undefined;

/**
 * The card that the service has written the latest result into: always the first picture, so that another card shows
 * it in the wrong place. Once all have been shared out, any card serves for those that are empty.
 */
function sourceOf(set: KeyframeSet): SetCard | undefined {
  const results = set.filter(hasPictures);
  const fresh = results.filter(({ node }) => pictureIndex(node) === undefined);
  return fresh.find(({ index }) => index > 0) ?? fresh[0] ?? results[0];
}

/** A picture that the user has put into a card stays, and so do those of sets that an earlier version has filled. */
function lacks(card: SetCard, url: string | undefined): boolean {
  const shown = nodeDownloadUrl(card.node);
  return Boolean(url) && (!shown || (shown !== url && isStored(card) && hasPictures(card)));
}

interface NextPicture {
  card: SetCard;
  source: CanvasNode;
  /** The index of a picture that the run did not return. */
  missing?: number | undefined;
}

/** The next picture to write, if any. The source comes last, because an interrupted distribution starts from it again. */
function nextPicture(set: KeyframeSet): NextPicture | null {
  const source = sourceOf(set);
  if (!source || set.some(({ node }) => isNodeBusy(node))) return null;
  const urls = runPictures(source.node.current_payload);
  const isFresh = pictureIndex(source.node) === undefined;
  const card = set.find(
    (other) =>
      other !== source && lacks(other, urls[other.index]) && (isFresh || !nodeDownloadUrl(other.node)),
  );
  if (card) return { card, source: source.node };
  if (!isFresh || !isStored(source)) return null;
  return { card: source, source: source.node, missing: set.find(({ index }) => !urls[index])?.index };
}

function pictureOf(source: CanvasNode, index: number) {
  const { current_payload: result } = source;
  const url = runPictures(result)[index];
  const derivative = { ...asPlainObject(result?.derivative), image_index: index };
  // The result's own address and asset are those of the first picture, until it is shared out.
  if (index === (pictureIndex(source) ?? 0) || !url) return { ...result, derivative };
  const file_name = `video-keyframes-${index + 1}.png`;
  return { ...result, url, preview_url: url, download_url: url, asset_id: undefined, file_name, derivative };
}

/**
 * One run pays for several keyframe pictures, and the service puts only the first into its card. This gives each card
 * of the set its own, also after an interruption or when the card was deleted and restored meanwhile.
 */
export function fillKeyframeCards(document: CanvasDocumentStore, notify: (text: string) => void): void {
  let isWriting = false;
  /** By card id: how often the service has not taken its picture. Forgotten after the next failed load. */
  const refusals = new Map<string, number>();

  async function write({ card, source, missing }: NextPicture): Promise<void> {
    const { node, index } = card;
    isWriting = true;
    const payload = pictureOf(source, index);
    if (!(await document.writeNodePayload(node.id, payload, 'derivative_result'))) {
      const count = (refusals.get(node.id) ?? 0) + 1;
      refusals.set(node.id, count);
      if (count === MOST_ATTEMPTS) notify('分镜图写回失败');
    } else if (missing !== undefined) notify(`第 ${missing + 1} 张分镜图未返回`);
    isWriting = false;
    update();
  }

  function update(): void {
    const { nodes, loading, error } = document.getState();
    if (error) refusals.clear();
    if (isWriting || loading || error) return;
    for (const set of keyframeSets(nodes)) {
      const next = nextPicture(set);
      if (next && (refusals.get(next.card.node.id) ?? 0) < MOST_ATTEMPTS) return void write(next);
    }
  }

  document.subscribe((state, before) => {
    if (state.nodes !== before.nodes || state.loading !== before.loading || state.error !== before.error)
      update();
  });
}
