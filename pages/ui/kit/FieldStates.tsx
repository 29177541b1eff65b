import { useState } from 'react';
import { Checkbox } from '../Checkbox';
import { Collapsible } from '../Collapsible';
import { FixedSetting } from '../FixedSetting';
import { FolderPath } from '../FolderPath';
import { LabeledInputField } from '../LabeledInputField';
import { LabeledSelectField } from '../LabeledSelectField';
import { LabeledTextareaField } from '../LabeledTextareaField';
import { PasswordField } from '../PasswordField';
import { StepperField } from '../StepperField';
import styles from './kit.module.css';

const ratios = ['1:1', '3:4', '9:16'].map((value) => ({ value, label: value }));
const counts = ['1', '2', '3', '4'].map((value) => ({ value, label: `${value} 张` }));

export function FieldStates() {
  const [ratio, setRatio] = useState('3:4');
  const [count, setCount] = useState('1');
  return (
    <section className={styles.stack}>
      <h2>输入</h2>
      <div className={styles.three}>
        <LabeledInputField label="账号" placeholder="手机号 / 用户名" />
        <LabeledInputField label="标题" defaultValue="秋季精华上新" note="显示在任务卡片上。" />
        <LabeledInputField label="每日上限" defaultValue="1.234" align="end" error="最多保留 2 位小数" />
        <PasswordField label="密码" defaultValue="12345678" />
        <LabeledInputField label="目录" defaultValue="D:\Orvanta" disabled="当前任务结束后可修改" />
        <FixedSetting label="视频时长" value="默认 8 秒" />
        <LabeledSelectField label="图片比例" options={ratios} value={ratio} onChange={setRatio} />
        <LabeledSelectField label="输出格式" options={[{ value: '', label: 'JPEG' }]} disabled />
        <StepperField label="生成张数" options={counts} value={count} onChange={setCount} />
      </div>
      <LabeledTextareaField
        label="画面描述"
        rows={2}
        defaultValue={'瓶身标签清晰可读，不要改动文字和比例。\n右上角留出文案位置。'}
      />
      <div className={styles.row} style={{ gap: 18 }}>
        <Checkbox defaultChecked>记住密码</Checkbox>
        <Checkbox>视频生成</Checkbox>
        <Checkbox disabled>历史结果</Checkbox>
        <Checkbox disabled defaultChecked>
          模板库
        </Checkbox>
      </div>
      <FolderPath path="D:\Orvanta\domestic\multi_image" placeholder="未设置" />
      <Collapsible title="辅助素材" summary="已选 2 张">
        普通匹配会把这里的场景图、模特图复用到每条商品线路。
      </Collapsible>
    </section>
  );
}
