// The development page of the prompt composer: in its plain form and in that of the image page.
// It runs with `npx vite` under /forms/kit/ and is no part of the built client.
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { beginAccountScope } from '../../base/accountScope';
import '../../ui/tokens.css';
import '../../ui/base.css';
import { TooltipGroup } from '../../ui/Tooltip';
import { PlainExample, WorkspaceExample } from './examples';
import { installFakeHost } from './installFakeHost';
import styles from './kit.module.css';

installFakeHost();
beginAccountScope({ actor_user_id: 1 });
const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <StrictMode>
      <TooltipGroup>
        <main className={styles.window}>
          <aside aria-label="普通">
            <PlainExample />
          </aside>
          <aside aria-label="图片生成">
            <WorkspaceExample />
          </aside>
        </main>
      </TooltipGroup>
    </StrictMode>,
  );
