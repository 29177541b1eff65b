/*
 * Sells written product copy as a task that is finished within the request. acceptCopy checks the
 * order, takes it on at a fixed price and settles it; generateCopy then builds the reply and adds
 * the text if the task completed. A repeated request id leads back to the earlier task.
 */
import { randomUUID } from 'node:crypto';
import type { SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { acceptTask } from '../routes/acceptTask';
import type { Subject } from '../Subject';
import { toPoints } from '../state/points';
import type { Task } from '../state/Task';
import { writeCopy } from './writeCopy';

/** In hundredths of a point. */
const COPY_PRICE = 20;

function acceptCopy(call: SignedInCall): Task {
  const { state, account, body } = call;
  const { clientRequestId } = call.entry;
  if (!clientRequestId) throw new Refusal('badRequest', 'no client_request_id');
  // Returning here keeps a repeat from reaching acceptTask, so it makes no second task.
  const earlier = state.submissions.earlierCopy(account, clientRequestId, body);
  if (earlier) return earlier.task;
  if (body.platform !== 'douyin' && body.platform !== 'xiaohongshu')
    throw new Refusal('badRequest', 'platform');
  if (!text(body.product_name, body.category)) throw new Refusal('badRequest', 'no product');
  // Looks for missing points before the task is made, to answer with a refusal of its own. The
  // price of 20 is 0.2 points.
  if (state.accounts.obstacle(account, 'image', COPY_PRICE) === 'pointsShort') {
    throw new Refusal('mainPointsShort');
  }
  // Scenarios act on the task inside acceptTask, so its end is read only afterwards; an end other
  // than completed is settled as failed.
  const task = acceptTask(call, {
    id: `content_${randomUUID()}`,
    route: 'legacy',
    clientRequestId,
    modelId: 'content_generation',
    request: body,
    pictures: [],
    price: COPY_PRICE,
    historyFields: {
      task_type: body.platform === 'douyin' ? 'douyin_post' : 'xiaohongshu_note',
      task_name: text(body.product_name, body.category),
      model_id: '',
    },
  });
  // A text is written within the call: there is nothing to poll.
  state.tasks.finish(task, task.end.status === 'completed' ? 'completed' : 'failed');
  return task;
}

/**
 * Writes from the request stored in the task, so a repeat gets its text from the order that was
 * accepted.
 */
function generateCopy(call: SignedInCall) {
  const task = acceptCopy(call);
  const success = task.status === 'completed';
  return {
    success,
    status: success ? 'succeeded' : 'failed',
    task_id: task.id,
    charged_points: toPoints(task.charged),
    estimated_points: toPoints(task.estimated),
    ...(success && writeCopy(task.request)),
  };
}

export const productSubject: Subject = {
  routes: [
    { method: 'POST', path: '/client/content/generate', form: 'bare', kind: 'submit', handle: generateCopy },
  ],
};
