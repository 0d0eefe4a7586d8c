import './common/withoutCodeGeneration.ts';
import { createRoot } from 'react-dom/client';
import './design/styles.css';
import { App } from './app/App.tsx';
import { startShell } from './app/startShell.ts';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no place for the app.');
// Not awaited here: a language's words import from this module, and would wait for it while it waits for them.
void startShell().then(() => createRoot(root).render(<App />));
