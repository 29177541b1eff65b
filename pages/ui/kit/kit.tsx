// The development page of the kit: every component in all its states, light and dark. It runs with `npx vite` under
// /ui/kit/ and is no part of the built client.
import { createRoot } from 'react-dom/client';
import '../tokens.css';
import '../base.css';
import { Theme } from '../Theme';
import { TooltipGroup } from '../Tooltip';
import { ButtonStates } from './ButtonStates';
import { FieldStates } from './FieldStates';
import { FileStates } from './FileStates';
import styles from './kit.module.css';
import { MessageStates } from './MessageStates';
import { OverlayStates } from './OverlayStates';
import { PictureStates } from './PictureStates';
import { TableStates } from './TableStates';

const themes = [
  { name: 'light', title: '浅色' },
  { name: 'dark', title: '深色' },
] as const;

const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <TooltipGroup>
      <main className={styles.page}>
        {themes.map(({ name, title }) => (
          <Theme key={name} name={name} className={styles.half}>
            <h1>{title}</h1>
            <ButtonStates />
            <FieldStates />
            <MessageStates />
            <OverlayStates />
            <TableStates />
            <FileStates />
            <PictureStates />
          </Theme>
        ))}
      </main>
    </TooltipGroup>,
  );
