import { useEffect, useState } from 'react';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { openExternalLink } from '../../api/openExternalLink';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { StatusLine } from '../../ui/StatusLine';
import {
  agentResultFiles,
  agentResultStatusText,
  agentResultText,
  isAgentRequestActive,
} from './agentResult';
import type { TaskCenterApi } from './fetchTaskCenterRecords';
import styles from './TaskCenterPage.module.css';

const READ_AGAIN_MS = 5_000;

interface AgentTaskResultDialogProps {
  apiClient: TaskCenterApi;
  /** Use it as the component's key too. */
  requestId: string;
  onClose: () => void;
}

function useAgentRequest(api: TaskCenterApi, requestId: string) {
  const [request, setRequest] = useState<PlainRecord>();
  const [error, setError] = useState('');
  useEffect(() => {
    if (!/^[\w-]{1,80}$/.test(requestId)) return setError('任务编号无效');
    let isOpen = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const read = async () => {
      const reply = await api
        .agentAccessJson(`/client/agent-access/requests/${requestId}`)
        .then(asPlainObject, () => null);
      if (!isOpen) return;
      if (reply) setRequest(reply);
      setError(reply ? '' : '暂时无法取得最新结果，正在重试。');
      if (!reply || isAgentRequestActive(reply.status)) timer = setTimeout(read, READ_AGAIN_MS);
    };
    void read();
    return () => {
      isOpen = false;
      clearTimeout(timer);
    };
  }, [api, requestId]);
  return { request, error };
}

export function AgentTaskResultDialog({ apiClient, requestId, onClose }: AgentTaskResultDialogProps) {
  const { request, error } = useAgentRequest(apiClient, requestId);
  const text = agentResultText(request?.result);
  const files = agentResultFiles(request?.result);
  return (
    <Dialog title="任务结果" label="外部助手任务结果" closeLabel="关闭任务结果" width={560} onClose={onClose}>
      <div className={styles.result}>
        {error && <StatusLine message={error} tone="error" />}
        <p role="status">{request ? agentResultStatusText(request) : !error && '正在读取…'}</p>
        {text && <p className={styles.text}>{text}</p>}
        {files.length > 0 && (
          <ul>
            {files.map(({ key, name, url, kind, size }, index) => (
              <li key={key}>
                <span>{kind === 'source' ? `生成原图 ${name}` : name || `结果 ${index + 1}`}</span>
                {size !== undefined && <small>{Math.ceil(size / 1024)} KB</small>}
                {url && (
                  <Button size="small" onClick={() => openExternalLink(url).catch(() => {})}>
                    查看
                  </Button>
                )}
              </li>
            ))}
          </ul>
        )}
        {files.some(({ url }) => !url) && (
          <p className={styles.note}>本机文件保存在创建连接时允许使用的目录中。</p>
        )}
      </div>
    </Dialog>
  );
}
