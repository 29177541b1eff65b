import { Folder } from 'lucide-react';
import { useCallback, useState } from 'react';
import { asPlainObject } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { useLoadWhenShown } from '../../base/useLoadWhenShown';
import { Picture } from '../../ui/Picture';
import { Tabs } from '../../ui/Tabs';
import { canvasErrorMessage } from '../document/canvasProtocol';
import { FloatingPanel, PanelMessage } from './FloatingPanel';
import styles from './TemplateLibraryPanel.module.css';

interface PanelTemplate {
  id: string;
  name: string;
  previewUrl: string;
  tab: 'user' | 'system';
}

interface TemplateLibraryPanelProps {
  apiClient: ApiClient;
  onClose: () => void;
  onUseTemplate: (template: PanelTemplate) => void;
}

const TABS = [
  { value: 'user', label: '我的模版' },
  { value: 'system', label: '系统模版' },
] as const;

export function TemplateLibraryPanel({ apiClient, onClose, onUseTemplate }: TemplateLibraryPanelProps) {
  const [tab, setTab] = useState<PanelTemplate['tab']>('user');
  const [listing, setListing] = useState<{ templates: PanelTemplate[]; error?: string } | null>(null);

  const load = useCallback(async () => {
    try {
      setListing({ templates: readTemplates(await apiClient.listTemplates()) });
      return true;
    } catch (error) {
      const failed = { templates: [], error: canvasErrorMessage(error, '模版加载失败') };
      setListing((known) => (known?.templates.length ? known : failed));
      return false;
    }
  }, [apiClient]);
  useLoadWhenShown(load);

  const shown = listing?.templates.filter((template) => template.tab === tab) ?? [];
  return (
    <FloatingPanel title="模板库" aside={<span className={styles.caption}>云端模板</span>} onClose={onClose}>
      <p className={styles.note}>仅供浏览，不会用于画布上的生成。</p>
      <Tabs label="模版类型" tabs={TABS} value={tab} onChange={setTab}>
        {shown.length === 0 ? (
          <PanelMessage>{listing ? (listing.error ?? '暂无模版') : '加载中…'}</PanelMessage>
        ) : (
          <ul className={styles.grid}>
            {shown.map((template) => (
              <li key={template.id}>
                <button
                  type="button"
                  aria-label={`使用模版：${template.name}`}
                  onClick={() => onUseTemplate(template)}
                >
                  <Picture src={template.previewUrl} alt="" icon={Folder} ratio="1" lazy />
                  <span>{template.name}</span>
                </button>
              </li>
            ))}
          </ul>
        )}
      </Tabs>
    </FloatingPanel>
  );
}

function readTemplates(reply: unknown): PanelTemplate[] {
  const { templates, items } = asPlainObject(reply);
  const list: unknown[] = [templates, items, reply].find(Array.isArray) ?? [];
  return list.flatMap((entry, index) => {
    const template = asPlainObject(entry);
    if (!entry || template.deleted_at) return [];
    const payload = asPlainObject(template.payload);
    return {
      id: String(template.id ?? template.client_template_id ?? index),
      name: String(template.name ?? '').trim() || '未命名模版',
      previewUrl: String(
        payload.cover_preview_url || payload.preview_url || template.cover_preview_url || '',
      ),
      tab: template.protected_template ? 'system' : 'user',
    };
  });
}
