import { Image } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../Button';
import { EmptyState } from '../EmptyState';
import { PageHeader } from '../PageHeader';
import { ProgressBar } from '../ProgressBar';
import { SectionHeader } from '../SectionHeader';
import { SegmentedControl } from '../SegmentedControl';
import { StatusChip } from '../StatusChip';
import { StatusLine } from '../StatusLine';
import { Tabs } from '../Tabs';
import styles from './kit.module.css';

const tabs = [
  { value: 'images', label: '图片历史' },
  { value: 'videos', label: '视频历史' },
  { value: 'mine', label: '我的模版' },
  { value: 'system', label: '系统模版', disabled: true },
];
const filters = [
  { value: 'all', label: '全部' },
  { value: 'done', label: '已完成' },
  { value: 'failed', label: '失败' },
];

export function MessageStates() {
  const [tab, setTab] = useState('images');
  const [filter, setFilter] = useState('all');
  return (
    <section className={styles.stack}>
      <h2>标题、状态、进度</h2>
      <PageHeader title="统一任务队列" subtitle="任务队列已刷新">
        <Button>刷新</Button>
      </PageHeader>
      <SectionHeader
        title="批量参数"
        subtitle="勾选本次使用的模板。"
        right={<Button size="small">添加</Button>}
      />
      <div className={styles.two}>
        <div className={styles.stack}>
          <Tabs label="历史" tabs={tabs} value={tab} onChange={setTab} />
          <div>
            <SegmentedControl label="状态" options={filters} value={filter} onChange={setFilter} />
          </div>
          <div className={styles.row}>
            <StatusChip label="已取消" />
            <StatusChip label="生成中" tone="working" />
            <StatusChip label="已完成" tone="success" />
            <StatusChip label="待确认" tone="warning" />
            <StatusChip label="失败" tone="error" />
            <StatusChip label="生成完成" tone="success" bare />
          </div>
          <ProgressBar label="生成中" value={62} />
          <ProgressBar label="排队中" value={null} />
          <ProgressBar label="生成完成" value={100} tone="success" />
          <ProgressBar label="生成失败" value={100} tone="error" />
          <EmptyState icon={Image} title="暂无图片生成任务" text="填写描述后生成，结果会显示在这里。" />
        </div>
        <div className={styles.stack}>
          <StatusLine tone="neutral" message="任务队列已刷新" />
          <StatusLine tone="success" message="子账号已创建" />
          <StatusLine tone="warning" message="云端任务记录暂未取得" />
          <StatusLine tone="working" message="正在重新保存历史结果" />
          <StatusLine tone="error" message="请求失败，请检查网络后重试" />
        </div>
      </div>
    </section>
  );
}
