import './common/withoutCodeGeneration.ts';
import { createRoot } from 'react-dom/client';
import './design/styles.css';
import { App } from './app/App.tsx';
import { startShell } from './app/startShell.ts';
import { isCardOverlayPage } from './common/cardOverlay.ts';
import { shellStore } from './state/shell.ts';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no place for the app.');
// Not awaited here: a language's words import from this module, and would wait for it while it waits for them.
void draw(createRoot(root));

async function draw(page: ReturnType<typeof createRoot>): Promise<void> {
  await startShell();
  if (!isCardOverlayPage()) return page.render(<App />);
  const [{ OverlayRoot }, { startOverlay }] = await Promise.all([
    import('./app/overlay/OverlayRoot.tsx'),
    import('./app/overlay/startOverlay.ts'),
  ]);
  await startOverlay(shellStore);
  page.render(<OverlayRoot />);
}
