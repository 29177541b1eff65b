import { useSelector } from '../../base/useSelector';
import { useMissingField } from '../../forms/useMissingField';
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
  const missing = draft.title.trim() ? (draft.content.trim() ? '' : 'content') : 'title';
  const { button, told, tell } = useMissingField(
    missing ? { text: '请填写工单标题和问题描述。', field: missing } : undefined,
  );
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
        data-field="title"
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
        data-field="content"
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
      <Button
        ref={button}
        look="strong"
        size="large"
        busy={sending}
        busyText="正在提交"
        onClick={() => tell() || center.submitTicketForm()}
      >
        提交工单
      </Button>
      <StatusLine message={told ? { text: told.text, tone: 'warning' } : message} />
    </div>
  );
}
