/*
 * Draws the form that adds a reply to the open ticket. The text and the files live in the center's
 * state, so the form keeps nothing of its own: an edit goes out through `changeReply` and returns
 * as the next `state`.
 */
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { StatusLine } from '../../ui/StatusLine';
import { AttachmentChooser } from './AttachmentChooser';
import { openReply, type TicketCenter } from './TicketCenter';
import styles from './TicketForms.module.css';

export function TicketReplyForm({ center }: { center: TicketCenter }) {
  const state = useSelector(center);
  // Each `changeReply` below passes just the field that changed; the other one has to survive that
  // call.
  const { content, files } = openReply(state);
  return (
    <div className={styles.form}>
      <h2>追加回复</h2>
      <LabeledTextareaField
        label="回复内容"
        placeholder="追加回复"
        rows={10}
        value={content}
        onChange={(content) => center.changeReply({ content })}
      />
      <AttachmentChooser files={files} onChange={(files) => center.changeReply({ files })} />
      <Button look="strong" size="large" busy={state.sending} onClick={center.sendTicketReply}>
        追加回复
      </Button>
      <StatusLine message={state.message} />
    </div>
  );
}
