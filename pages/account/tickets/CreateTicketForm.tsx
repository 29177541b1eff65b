import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { StatusLine } from '../../ui/StatusLine';
import { AttachmentChooser } from './AttachmentChooser';
import type { TicketCenter } from './TicketCenter';
import styles from './TicketForms.module.css';
import { ticketNeedsDiagnosticLog } from './ticketDiagnostics';
import { TICKET_TYPES } from './ticketRecords';

export function CreateTicketForm({ center }: { center: TicketCenter }) {
  const { draft, sending, message } = useSelector(center);
  const change = center.changeDraft;
  return (
    <div className={styles.form}>
      <h2>创建工单</h2>
      <LabeledSelectField
        label="工单类型"
        options={TICKET_TYPES}
        value={draft.type}
        onChange={center.changeType}
      />
      <LabeledInputField
        label="工单标题"
        placeholder="工单标题"
        value={draft.title}
        onChange={(title) => change({ title })}
      />
      <LabeledInputField
        label="关联任务 ID（可选）"
        placeholder="关联任务 ID，可选"
        value={draft.relatedTaskId}
        onChange={(relatedTaskId) => change({ relatedTaskId })}
      />
      <LabeledTextareaField
        label="问题描述"
        placeholder="请描述问题、扣点异常或需要咨询的内容"
        value={draft.content}
        onChange={(content) => change({ content })}
      />
      <AttachmentChooser files={draft.files} onChange={(files) => change({ files })} />
      {ticketNeedsDiagnosticLog(draft.type) && (
        <Checkbox checked={draft.attachLog} onChange={(attachLog) => change({ attachLog })}>
          <small>附加本地诊断日志（已脱敏，不包含密码、token、生成要求全文和完整素材链接）</small>
        </Checkbox>
      )}
      <Button look="strong" size="large" busy={sending} busyText="正在提交" onClick={center.submitTicketForm}>
        提交工单
      </Button>
      <StatusLine message={message} />
    </div>
  );
}
