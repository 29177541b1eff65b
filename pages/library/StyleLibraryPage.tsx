import { ArrowLeft, Palette } from 'lucide-react';
import { Button } from '../ui/Button';
import { EmptyState } from '../ui/EmptyState';
import { Page } from '../ui/Page';
import { PageHeader } from '../ui/PageHeader';

/** Says that there is no library of styles yet, and leads back to the one of materials. */
export function StyleLibraryPage({ onNavigate }: { onNavigate?: (page: string) => void }) {
  return (
    <Page>
      <PageHeader title="风格库" />
      <EmptyState
        alone
        icon={Palette}
        title="风格库暂未开放"
        text="当前页面没有风格搜索、创建、套用或管理操作。"
        action={
          onNavigate && (
            <Button icon={ArrowLeft} onClick={() => onNavigate('asset_library')}>
              返回资产库
            </Button>
          )
        }
      />
    </Page>
  );
}
