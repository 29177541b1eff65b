import { ChevronDown } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { PageKey } from '../../../contracts/values/pages';
import { rememberedDefaultOutputRoot } from '../../api/outputFolders';
import { Button } from '../../ui/Button';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { Popover } from '../../ui/Popover';
import styles from './HomeTools.module.css';
import { routeHomeCommand } from './homeCommand';

const HOME_TOOL_LINKS: readonly (readonly [PageKey, string])[] = [
  ['product_package', '商品素材包'],
  ['content_agent', '文案脚本'],
  ['asset_library', '资产库'],
  ['task_center', '统一任务队列'],
  ['multi_image', '图片生成'],
  ['white', '白底图'],
  ['sku_image', 'SKU图片'],
  ['buyer_show', '买家秀'],
  ['video', '视频生成'],
  ['motion_transfer', '动作迁移'],
];

function currentOutputRootLabel(): string {
  try {
    const older = ['orvx-default-output-root', 'orvxDefaultOutputRoot'].map((key) =>
      localStorage.getItem(key),
    );
    return [rememberedDefaultOutputRoot(), ...older].find((root) => root) ?? '未设置';
  } catch {
    return '未设置';
  }
}

/** A popover with the command box, the output folder and quick links. */
export function HomeTools({ onNavigate }: { onNavigate: (page: string) => void }) {
  const [open, setOpen] = useState(false);
  const [command, setCommand] = useState('');
  const [copywriting, setCopywriting] = useState(false);

  const go = (page: string) => {
    setOpen(false);
    onNavigate(page);
  };
  const run = (event: FormEvent) => {
    event.preventDefault();
    const target = routeHomeCommand(command);
    if (target === 'copywriting') setCopywriting(true);
    else if (target) go(target);
  };

  return (
    <Popover
      label="工作台工具"
      open={open}
      onOpenChange={setOpen}
      align="end"
      className={styles.panel}
      trigger={
        <Button look="quiet" className={styles.trigger}>
          工作台工具
          <ChevronDown aria-hidden />
        </Button>
      }
    >
      <form className={styles.command} onSubmit={run}>
        <LabeledInputField
          label="命令输入"
          placeholder="例如：我要做主图 / 做口播视频 / 写小红书笔记"
          value={command}
          onChange={setCommand}
        />
        <Button type="submit" look="strong">
          打开对应工作区
        </Button>
      </form>
      <p className={styles.folder}>
        当前保存目录<span>{currentOutputRootLabel()}</span>
      </p>
      <p className={styles.title}>常用入口</p>
      <div className={styles.links}>
        {HOME_TOOL_LINKS.map(([page, label]) =>
          page === 'content_agent' ? (
            <Button
              key={page}
              size="small"
              aria-expanded={copywriting}
              onClick={() => setCopywriting(!copywriting)}
            >
              {label}
            </Button>
          ) : (
            <Button key={page} size="small" onClick={() => go(page)}>
              {label}
            </Button>
          ),
        )}
      </div>
      {copywriting && (
        <>
          <p className={styles.title}>文案脚本入口</p>
          <div className={styles.links}>
            <Button size="small" onClick={() => go('xiaohongshu_note')}>
              小红书笔记生成
            </Button>
            <Button size="small" onClick={() => go('douyin_post')}>
              抖音图文生成
            </Button>
          </div>
        </>
      )}
    </Popover>
  );
}
