import { createRoot } from 'react-dom/client';
import './ui/tokens.css';
import './ui/base.css';
import { ClientShell } from './shell/ClientShell';
import { RendererErrorBoundary } from './shell/RendererErrorBoundary';
import { Shell } from './shell/Shell';
import { TooltipGroup } from './ui/Tooltip';

const shell = new Shell();
// Before the page has loaded: the link that started the client arrives right after.
shell.listen();

const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <RendererErrorBoundary>
      <TooltipGroup>
        <ClientShell shell={shell} />
      </TooltipGroup>
    </RendererErrorBoundary>,
  );
