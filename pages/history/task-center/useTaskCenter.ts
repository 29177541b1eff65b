import { useEffect, useRef, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { AccountSession } from '../../api/AccountSession';
import { type Message, noMessage } from '../../ui/Tone';
import { fetchTaskCenterRecords, type TaskCenterApi } from './fetchTaskCenterRecords';
import type { TaskCenterRow } from './TaskCenterRow';

const REFRESH_PAUSE_MS = 5_000;

const signedOut: Message = { text: '请先登录后查看统一任务队列', tone: 'warning' };

/** The rows and their filters. Refreshes run one at a time, and only while the page is shown. */
export function useTaskCenter(api: TaskCenterApi, { access_token: token }: AccountSession, active = true) {
  const [loaded, setLoaded] = useState({ token, rows: [] as TaskCenterRow[], message: noMessage });
  const [loading, setLoading] = useState(false);
  const [status, setStatus] = useState('all');
  const [type, setType] = useState('all');
  const refreshNow = useRef(() => {});

  useEffect(() => {
    if (!active || !token) return;
    let step: 'waiting' | 'loading' | 'stopped' = 'waiting';
    let timer: ReturnType<typeof setTimeout> | undefined;
    const finish = (tasks: TaskCenterRow[], message: Message) => {
      if (step === 'stopped') return;
      step = 'waiting';
      setLoaded((shown) => {
        const keepsRows = message.tone !== 'neutral' && shown.token === token && shown.rows.length > 0;
        return { token, rows: keepsRows ? shown.rows : tasks, message };
      });
      setLoading(false);
      timer = setTimeout(refresh, REFRESH_PAUSE_MS);
    };
    const refresh = () => {
      if (step !== 'waiting') return;
      step = 'loading';
      clearTimeout(timer);
      setLoading(true);
      fetchTaskCenterRecords(api).then(
        ({ tasks, warning }) =>
          finish(
            tasks,
            warning
              ? { text: `${warning}；已保留现有记录，请稍后刷新`, tone: 'warning' }
              : { text: '任务队列已刷新', tone: 'neutral' },
          ),
        (error) => finish([], failureMessage(error)),
      );
    };
    refreshNow.current = refresh;
    refresh();
    return () => {
      step = 'stopped';
      clearTimeout(timer);
    };
  }, [api, token, active]);

  const { rows, message } = loaded.token === token ? loaded : { rows: [], message: noMessage };
  return {
    tasks: rows.filter((row) => ['all', row.status].includes(status) && ['all', row.type].includes(type)),
    types: [...new Set(rows.map((row) => row.type))],
    status,
    setStatus,
    type,
    setType,
    loading,
    message: token ? message : signedOut,
    refresh: () => refreshNow.current(),
  };
}
