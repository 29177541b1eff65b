/*
 * Fetches a media file when its button is pressed and either opens it in a new window or saves it.
 * The token and the failure handler come from `MediaContext`, and a failed download ends in
 * `onFailure` instead of reaching the caller.
 */
import { use, useState } from 'react';
import { Button } from '../../ui/Button';
import { downloadAuthorizedMedia, resolveMediaUrl } from './downloadAuthorizedMedia';
import { MediaContext } from './MediaContext';

interface MediaActionButtonProps {
  label: string;
  url: string;
  /** Without its prefix. */
  fileName: string;
  /** Shows the file in a window of its own in place of saving it. */
  open?: boolean;
}

const RELEASE_AFTER_MS = 60_000;

/** Renders nothing without an address. */
export function MediaActionButton({ label, url, fileName, open = false }: MediaActionButtonProps) {
  const { accessToken, onFailure } = use(MediaContext);
  const [busy, setBusy] = useState(false);
  const address = resolveMediaUrl(url);
  const openOrSaveMedia = async () => {
    setBusy(true);
    try {
      const href = URL.createObjectURL(await downloadAuthorizedMedia(address, accessToken, fileName));
      // With `noopener` this returns null even when the window opens, so the result can't tell
      // whether it was blocked.
      if (open) window.open(href, '_blank', 'noopener,noreferrer');
      else
        Object.assign(document.createElement('a'), { href, download: `digital-human-${fileName}` }).click();
      // The window or the save reads the blob after the click has returned, so releasing the
      // address at once could leave it with nothing to load.
      setTimeout(() => URL.revokeObjectURL(href), RELEASE_AFTER_MS);
    } catch {
      onFailure();
    }
    // Reached after a failure too, because the catch swallows the error.
    setBusy(false);
  };
  return (
    url && (
      <Button size="small" disabled={!address && '媒体地址暂不可用。'} busy={busy} onClick={openOrSaveMedia}>
        {label}
      </Button>
    )
  );
}
