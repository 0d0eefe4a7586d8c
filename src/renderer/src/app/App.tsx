/*
 * Renders the window inside the language root, which wraps everything shown.
 */
import { LanguageRoot } from './frame/LanguageRoot.tsx';
import { Window } from './frame/Window.tsx';

export function App() {
  return (
    <LanguageRoot>
      <Window />
    </LanguageRoot>
  );
}
