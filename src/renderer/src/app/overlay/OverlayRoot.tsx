/*
 * Draws the page of the window that holds the cards alone: the stack, the message dock below it
 * and, while pictures are viewed, a viewer over both. The outer component provides the language
 * root, and the inner one reads the shell store inside it.
 */
import { useEffect } from 'react';
import { overlayTitle, shellNothingWaits } from '../../../../shared/i18n/messages.ts';
import { late, useLate } from '../../common/late.ts';
import { markShellPainted } from '../../design/index.ts';
import { CardStack } from '../../stage/CardStack.tsx';
import { useShellStore } from '../../state/shell.ts';
import { shownEntry } from '../../state/stack/stack.ts';
import { LanguageRoot } from '../frame/LanguageRoot.tsx';
import { PromptDock } from '../frame/PromptDock.tsx';
import '../frame/Window.css';
import './OverlayRoot.css';

const PICTURE_VIEWER = late(
  async () => (await import('../../cards/pictures/PictureViewer.tsx')).PictureViewer,
);

/** The cards' own window: the stack, and the message to the steerwright under it. */
export function OverlayRoot() {
  return (
    <LanguageRoot>
      <Overlay />
    </LanguageRoot>
  );
}

function Overlay() {
  // An empty stack counts as empty once the first run is settled; until then the line that nothing
  // waits would be premature.
  const isEmpty = useShellStore((state) => state.firstRunSettled && shownEntry(state) === undefined);
  const PictureViewer = useLate(
    PICTURE_VIEWER,
    useShellStore((state) => state.viewedPictures !== null),
  );
  // Runs once, after the first drawing is in the document.
  useEffect(() => {
    document.title = overlayTitle();
    markShellPainted();
  }, []);
  return (
    <div className="window">
      <main className="window-home">
        <div className="window-stage">
          {isEmpty && (
            <p className="overlay-nothing" data-overlay-nothing>
              {shellNothingWaits()}
            </p>
          )}
          <CardStack />
        </div>
        <PromptDock />
      </main>
      {PictureViewer && <PictureViewer />}
    </div>
  );
}
