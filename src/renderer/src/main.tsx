import './common/withoutCodeGeneration.ts';
import { createRoot } from 'react-dom/client';
import './design/styles.css';
import { App } from './app/App.tsx';
import { startShell } from './app/startShell.ts';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no place for the app.');
await startShell();
createRoot(root).render(<App />);
