import { useState } from 'react';
import type { HeldEntryViewProps } from '../cards/heldEntryViewProps.ts';
import { PastCardView } from '../cards/PastCardView.tsx';
import { ConversationPage } from '../conversation/ConversationPage.tsx';
import { CrewmateView } from '../crewmate/CrewmateView.tsx';
import { PanelCardView } from '../panels/frame/PanelCardView.tsx';
import { RecordCard } from '../records/RecordCard.tsx';
import type { HeldEntryOf } from '../state/stack/heldEntry.ts';
import { BrowserView } from '../taskBrowser/BrowserView.tsx';

/** Draws an entry of the window's own. A task's record lives on behind the other tabs of its card, as it was left. */
export function HeldEntryView({ entry, isShown, ...rest }: HeldEntryViewProps) {
  const [record, setRecord] = useState<HeldEntryOf<'record'>>();
  const isRecord = entry.held === 'record';
  if (isRecord && entry !== record) setRecord(entry);
  return (
    <>
      {record && (
        <div style={{ display: isRecord ? 'contents' : 'none' }}>
          <RecordCard entry={record} isShown={isShown && isRecord} {...rest} />
        </div>
      )}
      {!isRecord && <EntryOfKind entry={entry} isShown={isShown} {...rest} />}
    </>
  );
}

/** Draws an entry by its kind. Whoever builds a view adds its line here; it draws itself in a `ResponseCard`. */
function EntryOfKind({ entry, ...rest }: HeldEntryViewProps) {
  switch (entry.held) {
    case 'past-card':
      return <PastCardView entry={entry} {...rest} />;
    case 'conversation':
      return <ConversationPage entry={entry} {...rest} />;
    case 'crewmate':
      return <CrewmateView entry={entry} {...rest} />;
    case 'browser':
      return <BrowserView entry={entry} {...rest} />;
    case 'panel-card':
      return <PanelCardView entry={entry} {...rest} />;
    case 'record':
      return null;
  }
}
