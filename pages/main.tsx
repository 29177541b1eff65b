import { createRoot } from 'react-dom/client';
import './ui/tokens.css';
import './ui/base.css';
import { WindowButtons } from './shell/WindowButtons';

/** Stands in until the client shell is here: the window can be moved, sized and closed. */
function FirstPage() {
  return (
    <div
      style={{ height: '100%', display: 'grid', gridTemplateRows: '52px 1fr', background: 'var(--frame)' }}
    >
      <header
        style={
          { display: 'flex', alignItems: 'center', paddingLeft: 16, appRegion: 'drag' } as React.CSSProperties
        }
      >
        <b>Orvanta</b>
        <span style={{ marginLeft: 10, marginRight: 'auto', color: 'var(--ink-3)' }}>
          {orvanta.clientEditionLabel || '正式版'}
        </span>
        <div style={{ appRegion: 'no-drag' } as React.CSSProperties}>
          <WindowButtons />
        </div>
      </header>
      <main style={{ background: 'var(--ground)', borderRadius: 12, margin: '0 8px 8px' }} />
    </div>
  );
}

const root = document.getElementById('root');
if (root) createRoot(root).render(<FirstPage />);
