/*
 * Fills the main account with subaccounts and support tickets. Everything is sent one call after
 * another through `post`, so a refusal stops the run with an error.
 */
import { randomUUID } from 'node:crypto';
import type { PlainClient } from '../testing/plainClient';
import { post, upload } from './sampleCalls';

export async function addSubaccounts(main: PlainClient): Promise<void> {
  const subaccounts = [
    {
      name: '美工阿哲',
      username: 'design02',
      total_point_limit: 300,
      permissions: ['product_main', 'white_bg'],
    },
    { name: '直播间助理', username: 'live03', total_point_limit: 80, permissions: ['buyer_show', 'video'] },
  ];
  for (const subaccount of subaccounts) {
    // The password is made up on the spot and not kept, so nothing later in the samples can sign
    // in with it.
    await post(main, '/account/subaccounts', { ...subaccount, password: randomUUID() });
  }
}

export async function addTickets(main: PlainClient): Promise<void> {
  // The picture has to be uploaded first, because the second ticket attaches its address.
  const { url } = await upload(main, 'w-mug', 'ticket_attachment');
  const tickets = [
    {
      type: 'consultation',
      title: '子账号可以共用模板吗',
      content: '我们有两位美工，希望她们使用同一套主图模板。',
      answer: { content: '模板按账号保存，可以在子账号中另存一份。', status: '已关闭' },
    },
    {
      type: 'generation_failed',
      title: '白底图的杯柄边缘不完整',
      content: '同一张商品图生成了两次，杯柄内侧都留有背景色，见附件。',
      attachments: [url],
      answer: { content: '已核对，两次的点数都已返还。建议换一张背景更干净的商品图。', status: '已回复' },
    },
    {
      type: 'billing_abnormal',
      title: '想核对上周的扣点明细',
      content: '上周五的批量任务比预计多扣了 2 点。',
    },
  ];
  // The answer is split off, since a client does not send it with a ticket. It goes through the
  // control call once the ticket has an id; the third ticket has none and stays unanswered.
  for (const { answer, ...ticket } of tickets) {
    const { ticket_id } = await post(main, '/client/tickets', ticket);
    if (answer) await main.control('POST', '/ticket-replies', { ticket_id, ...answer });
  }
  // An unread answer would put its banner above every page.
  await post(main, '/client/notifications/read', { scope: 'tickets' });
}
