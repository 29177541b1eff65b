import { Copy, FolderDown, Info, Trash } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../Button';
import { ConfirmDialog } from '../ConfirmDialog';
import { Dialog } from '../Dialog';
import { HoverCard } from '../HoverCard';
import { LabeledInputField } from '../LabeledInputField';
import { Menu } from '../Menu';
import { Popover } from '../Popover';
import { Tooltip } from '../Tooltip';
import styles from './kit.module.css';

const nothing = () => {};

export function OverlayStates() {
  const [open, setOpen] = useState<'dialog' | 'question' | null>(null);
  const close = () => setOpen(null);
  return (
    <section>
      <h2>弹窗、菜单、提示</h2>
      <div className={styles.row}>
        <Button onClick={() => setOpen('dialog')}>弹窗</Button>
        <Button danger onClick={() => setOpen('question')}>
          删除子账号
        </Button>
        <Menu
          trigger={<Button>菜单</Button>}
          entries={[
            { label: '创建副本', icon: Copy, onSelect: nothing },
            { label: '复制节点信息', icon: Info, onSelect: nothing },
            { label: '保存到资产库', icon: FolderDown, disabled: true, onSelect: nothing },
            'separator',
            { label: '删除', icon: Trash, danger: true, onSelect: nothing },
          ]}
        />
        <Popover label="资产详情" trigger={<Button>详情</Button>}>
          类型：图片
        </Popover>
        <HoverCard content="放大后的图片">
          <Button look="quiet">细看</Button>
        </HoverCard>
        <Tooltip text="刷新账户额度">
          <Button look="quiet">提示</Button>
        </Tooltip>
      </div>
      <Dialog
        open={open === 'dialog'}
        title="编辑模板"
        description="修改后立即用于所有工作区。"
        onClose={close}
        footer={
          <>
            <Button onClick={close}>取消</Button>
            <Button look="strong" onClick={close}>
              保存
            </Button>
          </>
        }
      >
        <LabeledInputField label="名称" defaultValue="精华瓶 五图套装" />
      </Dialog>
      {open === 'question' && (
        <ConfirmDialog
          title="确定要删除这个子账号吗？"
          description="删除后该子账号将不能登录和提交生成任务，但历史任务和扣点记录会保留。"
          confirmLabel="确认删除"
          danger
          onConfirm={close}
          onCancel={close}
        />
      )}
    </section>
  );
}
