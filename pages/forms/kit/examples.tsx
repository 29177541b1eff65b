import { useState } from 'react';
import { Button } from '../../ui/Button';
import { FolderPath } from '../../ui/FolderPath';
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

/** As on the image page. */
export function WorkspaceExample() {
  const parameters = useParameters();
  const [prompt, setPrompt] = useState('');
  const [sent, setSent] = useState('');
  return (
    <PromptComposer
      {...parameters}
      workspaceAppearance
      imageReorderable
      promptValue={prompt}
      onPromptChange={setPrompt}
      price={{ ...unknownPrice, points: String(parameters.count * 2) }}
      submitLabel="立即生成图片"
      onSubmit={(images) => setSent(JSON.stringify({ prompt, images }))}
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

/** The plain form, in which the second picture is the product. */
export function PlainExample() {
  const [prompt, setPrompt] = useState('');
  return (
    <PromptComposer
      {...useParameters()}
      promptValue={prompt}
      onPromptChange={setPrompt}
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
