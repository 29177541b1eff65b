import { FilePreviewImage } from '../../ui/FilePreviewImage';
import { Picture } from '../../ui/Picture';
import type { ComposerImageRef } from './ComposerImageRef';

interface ReferencePictureProps {
  image: ComposerImageRef;
  ratio?: string;
  className?: string;
}

/** A picked photo may have 60 megapixels, and would hold up the window if it were shown as it is. */
export function ReferencePicture({ image: { file, url }, ...look }: ReferencePictureProps) {
  if (!file) return <Picture {...look} src={url} alt="" />;
  return (
    <Picture {...look} alt="">
      <FilePreviewImage file={file} alt="" />
    </Picture>
  );
}
