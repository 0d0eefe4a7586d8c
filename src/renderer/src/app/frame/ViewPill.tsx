/*
 * Puts a line in the top bar when the window shows another computer that it can't change. The
 * words are worked out inside the store's selector, and without words there is no pill.
 */
import {
  shellViewOlderHere,
  shellViewOlderThere,
  shellViewReaching,
} from '../../../../shared/i18n/messages.ts';
import type { ThisMac } from '../../../../shared/records/thisMac.ts';
import { changesOffWords, isView } from '../../state/home/place.ts';
import { useShellStore } from '../../state/shell.ts';

/** Why a window that shows another computer can't change anything there now; nothing while it can. */
export function ViewPill() {
  const words = useShellStore(({ thisMac }) => viewWords(thisMac));
  if (words === undefined) return null;
  return (
    <p className="window-view-pill" role="status" data-view-pill>
      {words}
    </p>
  );
}

/**
 * The first reason that applies wins: trouble with the contact goes before a difference in age.
 * With contact in order, readOnly picks the words by its own value, and without it there is
 * nothing to say.
 */
function viewWords(thisMac: ThisMac): string | undefined {
  if (!isView(thisMac)) return undefined;
  if (thisMac.contact === 'reaching') return shellViewReaching({ computer: thisMac.name });
  if (thisMac.contact === 'closed') return changesOffWords(thisMac);
  const older = { 'older-here': shellViewOlderHere, 'older-there': shellViewOlderThere };
  return thisMac.readOnly ? older[thisMac.readOnly]({ computer: thisMac.name }) : undefined;
}
