import { UserRefusal } from '../../contracts/errors/customerMessage';
import { isAccepted } from '../../contracts/values/isAccepted';
import { type LocalAssetItem, readLocalAssetAsFile } from './localAssets';
import { SourcePickerDialog } from './SourcePickerDialog';

/** One after the other, all or none. `refusal` says what is wrong with a file, if anything. */
async function readAssets(
  items: readonly LocalAssetItem[],
  signal: AbortSignal,
  refusal: (file: File, name: string) => string | false,
): Promise<File[]> {
  const files: File[] = [];
  for (const item of items) {
    const file = await readLocalAssetAsFile(item);
    signal.throwIfAborted();
    const problem = refusal(file, item.name);
    if (problem) throw new UserRefusal(problem);
    files.push(file);
  }
  return files;
}

interface ImageSourcePickerProps {
  /** Types of files, such as "image/png". */
  acceptedTypes: readonly string[];
  /** With it, several pictures can be chosen and are taken together; without it, one is taken at a press. */
  maxSelections?: number;
  onFiles: (files: File[]) => void;
  /** Opens the computer's file chooser. */
  onComputer: () => void;
  onClose: () => void;
}

/** Where a composer's pictures come from. */
export function ImageSourcePicker(props: ImageSourcePickerProps) {
  const { acceptedTypes, maxSelections, onFiles, onComputer, onClose } = props;
  const multiple = maxSelections !== undefined;
  const description = '图片先在本地预览，点击生成后才会上传。';
  const words = multiple
    ? {
        source: {
          title: '添加素材',
          description,
          guidance: '支持 JPG、PNG、WebP；可选数量按当前模型规则执行。',
        },
        library: {
          title: '选择资产',
          guidance: '可勾选素材；确认后返回工作区。关闭可取消并保留原输入。',
        },
      }
    : { source: { title: '选择图片来源', description }, library: { title: '本地资产库', description } };
  return (
    <SourcePickerDialog
      {...words}
      label="选择图片来源"
      closeLabel="关闭图片来源"
      noun="图片"
      counted="张图片"
      multiple={multiple}
      maxSelections={maxSelections}
      offered={{ kind: 'image' }}
      take={async (items, signal) => {
        const files = await readAssets(
          items,
          signal,
          ({ type }, name) => !acceptedTypes.includes(type.toLowerCase()) && `「${name}」图片格式不受支持`,
        );
        return () => onFiles(files);
      }}
      onComputer={onComputer}
      onClose={onClose}
    />
  );
}

interface MediaSourcePickerProps {
  /** Types and endings, as a file chooser takes them. */
  accept: string;
  multiple?: boolean;
  onFiles: (files: File[]) => void;
  /** With it, entries of the library are handed over as they are, unread. */
  onAssets?: (assets: LocalAssetItem[]) => void;
  onComputer: () => void;
  onClose: () => void;
}

/** Where pictures, videos and other files come from. */
export function MediaSourcePicker(props: MediaSourcePickerProps) {
  const { accept, multiple = false, onFiles, onAssets, onComputer, onClose } = props;
  return (
    <SourcePickerDialog
      source={{ title: '添加素材' }}
      library={{ title: '添加素材' }}
      label="添加素材"
      closeLabel="关闭素材来源"
      noun="素材"
      counted="个素材"
      multiple={multiple}
      offered={{ accept }}
      take={async (items, signal) => {
        if (onAssets) return () => onAssets(items);
        const files = await readAssets(
          items,
          signal,
          (file, name) => !isAccepted(file, accept) && `「${name}」格式不受支持`,
        );
        return () => onFiles(files);
      }}
      onComputer={onComputer}
      onClose={onClose}
    />
  );
}
