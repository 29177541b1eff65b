import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import './ui/tokens.css';
import './ui/base.css';
import { watchKeys, watchPointer } from './base/pressSeries';
import { TooltipGroup } from './ui/Tooltip';
import { ClientShell } from './workbench/ClientShell';
import { RendererErrorBoundary } from './workbench/RendererErrorBoundary';
import { RootStore } from './workbench/RootStore';

const root = new RootStore();
// Subscribe before the page has loaded: the start-up link arrives right afterwards.
root.listen();
watchPointer(window);
watchKeys(window);

const element = document.getElementById('root');
// At once, so that the first frame already shows the sign-in screen.
if (element)
  flushSync(() =>
    createRoot(element).render(
      <RendererErrorBoundary>
        <TooltipGroup>
          <ClientShell root={root} />
        </TooltipGroup>
      </RendererErrorBoundary>,
    ),
  );
