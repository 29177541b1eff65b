import { useState } from 'react';
import { Button } from '../../ui/Button';
import { FolderPath } from '../../ui/FolderPath';
import { Theme } from '../../ui/Theme';
import { OutputDirectoryField, useToolOutputDir } from '../OutputDirectoryField';
import { PromptComposer } from '../PromptComposer';
import { settledPrice, unknownPrice } from '../price/Price';
import styles from './kit.module.css';

const options = (...labels: string[]) => labels.map((label) => ({ value: label, label }));
const counts = Array.from({ length: 10 }, (_, index) => ({
  value: String(index + 1),
  label: `${index + 1} 张`,
}));

/** What every example offers, and keeps. */
function useParameters() {
  const [model, onModelChange] = useState('Vessa2.1');
  const [ratio, onRatioChange] = useState('3:4');
  const [resolution, onResolutionChange] = useState('2K');
  const [count, onCountChange] = useState(4);
  return {
    model,
    onModelChange,
    modelOptions: options('Vessa2.0', 'Vessa2.1', 'Vessa2.5', 'Vessa3.0'),
    ratio,
    onRatioChange,
    ratioOptions: options('1:1', '3:4', '4:3', '9:16', '16:9'),
    resolution,
    onResolutionChange,
    resolutionOptions: options('1K', '2K', '4K'),
    format: 'JPEG',
    formatOptions: [...options('JPEG'), { value: 'PNG', label: 'PNG', disabled: true }],
    count,
    onCountChange,
    countOptions: counts,
  };
}

/** The image page: the page owns the prompt, the composer its pictures. */
export function WorkspaceExample() {
  const parameters = useParameters();
  const [prompt, setPrompt] = useState('');
  const [sent, setSent] = useState('');
  return (
    <PromptComposer
      {...parameters}
      uploadFirst
      workspaceAppearance
      imageReorderable
      uploadCardTitle="参考图片"
      sourcePickerClassName="vx-image-source-v6"
      promptValue={prompt}
      onPromptChange={setPrompt}
      price={{ ...unknownPrice, points: String(parameters.count * 2) }}
      submitLabel="立即生成图片"
      onSubmit={(payload) => setSent(JSON.stringify(payload))}
      toolbarActionSlot={<SaveLocation />}
      footerSlot={sent && <output hidden>{sent}</output>}
    />
  );
}

function SaveLocation() {
  const [folder, setFolder] = useToolOutputDir('multi_image', 'domestic');
  return (
    <div>
      <p className={styles.caption}>保存位置</p>
      <div className={styles.save}>
        <FolderPath path={folder} placeholder="请选择保存目录" />
        <Button onClick={async () => setFolder(await orvanta.selectDirectory(folder))}>选择</Button>
        <Button>保存结果</Button>
      </div>
    </div>
  );
}

/** The plain form: the composer owns everything, and the first picture is the product. */
export function PlainExample() {
  return (
    <PromptComposer
      {...useParameters()}
      assignImageRoles={(images) =>
        images.map((image, index) => ({ ...image, role: index === 1 ? 'product' : 'reference' }))
      }
      price={settledPrice}
      error="当前分辨率不支持所选图片比例，请重新选择"
      footerSlot={<OutputDirectoryField page="hot_clone" businessMode="domestic" />}
      onSubmit={() => {}}
    />
  );
}

const upstream = [
  { url: '/showcase/v6/w-bottle.jpg', label: '参考图1', fileName: '精华瓶正面.png' },
  { url: '', label: '参考图2', fileName: '等待生成' },
];

/** On the canvas, with the pictures of nodes that lead here. */
export function CanvasExample() {
  return (
    <Theme name="dark">
      <PromptComposer
        {...useParameters()}
        compactPrompt
        expansionVariant="canvas"
        title="图片节点"
        externalImageRefs={upstream}
        onSubmit={() => {}}
      />
    </Theme>
  );
}
