/*
 * Signs users in and out and tells them about their account, their permitted features and their
 * past tasks. Login and the three account checks share profile, so a client can read the same
 * fields from each. The history lists the tasks the account may see, mapped one by one through
 * historyEntry. Amounts are held in hundredths and turned into points on the way out.
 */
import type { Route } from '../http/Call';
import { text, whole } from '../http/read';
import type { Account, Accounts } from '../state/Accounts';
import { toPoints } from '../state/points';
import { queryPath, resultUrls, type Task } from '../state/Task';

export const accountRoutes: Route[] = [
  {
    method: 'POST',
    path: '/account/login',
    form: 'wrappable',
    open: true,
    kind: 'login',
    handle({ state, body, entry }) {
      const { account, token } = state.accounts.signIn(
        text(body.username),
        text(body.password),
        text(body.device_id),
      );
      // Login is open to callers without a token, so the log entry gets its account here, from the
      // account that signIn found and not from the name typed in.
      entry.account = account.username;
      return { access_token: token, ...profile(state.accounts, account) };
    },
  },
  {
    method: 'POST',
    path: '/account/logout',
    form: 'wrappable',
    handle({ state, token }) {
      state.accounts.signOut(token);
      return { success: true };
    },
  },
  ...['/account/me', '/account/quota', '/account/session/check'].map(
    (path): Route => ({
      method: 'GET',
      path,
      form: 'wrappable',
      // Three paths, one answer: the balance and limits are read anew on each call.
      handle: ({ state, account }) => profile(state.accounts, account),
    }),
  ),
  {
    method: 'GET',
    path: '/client/feature-permissions',
    form: 'wrappable',
    handle: () => ({
      feature_flags: {
        server_quote_v1: {
          image: {
            enabled: true,
            models: [
              'image_gpt',
              'image_nanoBanana2',
              'image_nanoBanana2_1',
              'image_vessa2_5',
              'image_gpt_2_5',
            ],
          },
          video: { enabled: true, models: ['video_google_omni'] },
          digital_human_tts: { enabled: true, models: ['tts'] },
        },
      },
    }),
  },
  {
    method: 'GET',
    path: '/account/history',
    form: 'wrappable',
    handle({ state, account, query }) {
      const limit = whole(query.limit, 50, 1, 200);
      const offset = whole(query.offset, 0, 0, Number.MAX_SAFE_INTEGER);
      const tasks = state.tasks.seenBy(account);
      // Only the asked slice is mapped, while total counts the whole list. With 45 tasks, offset
      // 40 and limit 50 give five items and a total of 45.
      return { items: tasks.slice(offset, offset + limit).map(historyEntry), total: tasks.length };
    },
  },
];

/**
 * Mixes two accounts: balances come from the payer, but today's spending and both limits from the
 * signed-in account itself. The two are told apart by billing_account_id and actor_user_id.
 */
function profile(accounts: Accounts, account: Account) {
  const payer = accounts.payer(account);
  // Null is passed on as it is, so that a missing limit doesn't read as a limit of zero points.
  const limit = (hundredths: number | null) => (hundredths === null ? null : toPoints(hundredths));
  return {
    actor_user_id: account.id,
    actor_user_name: account.name,
    username: account.username,
    phone: account.phone,
    role: account.role,
    billing_account_id: payer.id,
    billing_account_name: payer.name,
    permissions: account.permissions,
    next_check_after_seconds: 60,
    image_remaining_balance: toPoints(payer.wallets.image),
    billing_account_balance: toPoints(payer.wallets.image),
    video_remaining_balance: toPoints(payer.wallets.video),
    video_valid_until: null,
    today_used: toPoints(account.spentToday),
    daily_point_limit: limit(account.dailyLimit),
    single_task_point_limit: limit(account.singleTaskLimit),
  };
}

/** Pictures that are made from a video cost video points. */
const isPicture = (url = ''): boolean => /\.(?:png|jpg)$/.test(url);

/**
 * Describes a task for the history. The order's own historyFields are spread last and replace what
 * is derived here; a pose task thus shows its fixed task_name and not its prompt.
 */
function historyEntry(task: Task) {
  const { owner, request } = task;
  const time = (ms: number) => new Date(ms).toISOString();
  // The name is spread into characters before it is cut to 20, so an emoji made of two code units
  // isn't split in half. Duration is in seconds: 4500 ms gives 4.5. Without outputs the media type
  // falls back to the wallet, while a picture paid from the video wallet still counts as an image.
  return {
    task_id: task.id,
    client_request_id: task.clientRequestId,
    actor_user_id: owner.id,
    actor_user_name: owner.name,
    status: task.status,
    model_id: task.modelId,
    business_mode: request.business_mode,
    workspace: request.workspace,
    task_type: request.task_type,
    task_name: [
      ...text(request.prompt, request.user_requirements, task.wallet === 'video' ? '视频生成' : '图片生成'),
    ]
      .slice(0, 20)
      .join(''),
    output_count: task.outputs.length,
    charged_points: toPoints(task.charged),
    estimated_points: toPoints(task.estimated),
    created_at: time(task.createdAt),
    charged_at: time(task.createdAt),
    updated_at: time(task.updatedAt),
    message: '',
    duration: (task.updatedAt - task.createdAt) / 1000,
    // A talking video's sound, subtitles and cover are no results of their own.
    result_urls: resultUrls(task).slice(0, task.id.startsWith('dhv_') ? 1 : undefined),
    query_path: queryPath(task),
    media_type: isPicture(task.outputs[0]?.url) ? 'image' : task.wallet,
    ...task.historyFields,
  };
}
