import { assetLost } from './assetLost';
import { brokenJson } from './brokenJson';
import { capabilities } from './capabilities';
import { cutResult } from './cutResult';
import { deadResult } from './deadResult';
import { deviceReplaced } from './deviceReplaced';
import { documentResult } from './documentResult';
import { endsAs } from './endsAs';
import { envelope } from './envelope';
import { finishAfter } from './finishAfter';
import { gatewayReply } from './gatewayReply';
import { historyFields } from './historyFields';
import { httpStatus } from './httpStatus';
import { kindRefused } from './kindRefused';
import { loginExpired } from './loginExpired';
import { loginRefused } from './loginRefused';
import { lookupAnswer } from './lookupAnswer';
import { partialResult } from './partialResult';
import { pointsRefused } from './pointsRefused';
import { priceChanged } from './priceChanged';
import { protocolUnverified } from './protocolUnverified';
import { putFails } from './putFails';
import { replyLate } from './replyLate';
import { replyLost } from './replyLost';
import { requestLost } from './requestLost';
import { routeMissing } from './routeMissing';
import type { Scenario } from './Scenario';
import { slowResult } from './slowResult';
import { transposedGrid } from './transposedGrid';
import { updateOffered } from './updateOffered';
import { wrongResults } from './wrongResults';

/** The core scenarios by the name they are ordered with. Other subjects bring their own. */
export const namedScenarios: Record<string, Scenario> = {
  assetLost,
  brokenJson,
  capabilities,
  cutResult,
  deadResult,
  deviceReplaced,
  documentResult,
  envelope,
  finishAfter,
  gatewayReply,
  historyFields,
  httpStatus,
  kindRefused,
  loginExpired,
  loginRefused,
  lookupAnswer,
  needsReview: endsAs('needs_review'),
  partialResult,
  pointsRefused,
  priceChanged,
  protocolUnverified,
  putFails,
  replyLate,
  replyLost,
  requestLost,
  routeMissing,
  slowResult,
  submissionUnknown: endsAs('submission_unknown'),
  taskFailed: endsAs('failed'),
  timeoutRefunded: endsAs('timeout_refunded'),
  transposedGrid,
  updateOffered,
  wrongResults,
};
