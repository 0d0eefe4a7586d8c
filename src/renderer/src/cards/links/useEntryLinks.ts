import { useEffect, useRef, useState } from 'react';
import { ignored } from '../../common/ignored.ts';
import type { FrameMountSpec } from '../../frameRealm/frameController.ts';
import { whenPressedInFrame } from '../../frameRealm/gestures.ts';
import { openKnowledge } from '../../knowledge/openKnowledge.ts';
import { linkedEntry } from './entryReference.ts';
import type { LinkedBody } from './useTaskLinks.ts';

/** Links what a frame's document names of knowledge: a press brings the browser forward on that entry. */
export function useEntryLinks({
  frame,
  isAdmitted,
}: Pick<LinkedBody, 'frame' | 'isAdmitted'>): Required<Pick<FrameMountSpec, 'onEntryIds' | 'onEntry'>> {
  const wanted = useRef<readonly string[]>([]);
  const [read] = useState(() => async () => {
    if (wanted.current.length === 0) return;
    const answer = await ambrovex.knowledge.refs({ ids: [...wanted.current] });
    if (answer.state === 'ready') frame.current?.controller.linkEntries(answer.refs.map(linkedEntry));
  });
  // An entry can be checked, reworded or retired while a card that names it is up.
  useEffect(() => ambrovex.knowledge.onChanged(() => void read().catch(ignored)), [read]);
  return {
    onEntryIds(ids) {
      wanted.current = ids;
      read().catch(ignored);
    },
    onEntry(entry) {
      if (!isAdmitted) return;
      whenPressedInFrame(
        () => frame.current?.element() ?? null,
        () => void openKnowledge({ entry }),
      );
    },
  };
}
