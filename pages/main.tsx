import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import './ui/tokens.css';
import './ui/base.css';
import { ClientShell } from './shell/ClientShell';
import { RendererErrorBoundary } from './shell/RendererErrorBoundary';
import { Shell } from './shell/Shell';
import { TooltipGroup } from './ui/Tooltip';

const shell = new Shell();
// Subscribe before the page has loaded: the start-up link arrives right afterwards.
shell.listen();

const root = document.getElementById('root');
// At once, so that the first frame already shows the sign-in screen.
if (root)
  flushSync(() =>
    createRoot(root).render(
      <RendererErrorBoundary>
        <TooltipGroup>
          <ClientShell shell={shell} />
        </TooltipGroup>
      </RendererErrorBoundary>,
    ),
  );
