/*
 * Shows a record's text in a frame and passes on what happens inside it. The document is built
 * once, from the body and look of the first render; later bodies go in as `state`, later looks as
 * `theme` and `colors`. Keys, presses and links come back through the spec, whose handlers do
 * nothing while the record isn't shown.
 */
import { useMemo, useRef, useState } from 'react';
import { isSafeCardHref } from '../../../shared/cardMarkup/links.ts';
import { currentLanguage } from '../../../shared/i18n/language.ts';
import { buildFrameDocument, scriptSafeJson } from '../../../shared/plugins/frameDocument.ts';
import { RECORD_SCRIPT } from '../../../shared/plugins/recordScript.ts';
import { pointerInBody } from '../cards/body/pointerInBody.ts';
import { useEntryLinks } from '../cards/links/useEntryLinks.ts';
import { useTaskLinks } from '../cards/links/useTaskLinks.ts';
import { ignored } from '../common/ignored.ts';
import { RECORD_FRAME_CSP } from '../frameRealm/containment.ts';
import { FrameView, type ShownFrame } from '../frameRealm/FrameView.tsx';
import type { FrameMountSpec } from '../frameRealm/frameController.ts';
import { frameLook } from '../frameRealm/frameLook.ts';
import { whenPressedInFrame } from '../frameRealm/gestures.ts';
import { useShellStore } from '../state/shell.ts';
import { openPage } from '../taskFacts/TaskLinks.tsx';
import { RECORD_BODY_ID, RECORD_ROOT_ID, type RecordBody } from './frame/recordBody.ts';
import { RECORD_SHEET } from './recordSheet.ts';

export interface RecordBodyFrameProps {
  readonly taskId: string;
  readonly body: RecordBody;
  readonly title: string;
  readonly isShown: boolean;
  readonly onDrawn: () => void;
  readonly onStopped: () => void;
  readonly onEscape: () => void;
}

/** The record's own document: what crewmates and other programs wrote is drawn there, away from the window's page. */
export function RecordBodyFrame({
  taskId,
  body,
  title,
  isShown,
  onDrawn,
  onStopped,
  onEscape,
}: RecordBodyFrameProps) {
  const shown = useRef<ShownFrame>(null);
  // Worked out from the appearance alone, so other changes in the store leave the look's values as
  // they were.
  const look = useShellStore(({ appearance }) => frameLook(appearance));
  // What changes later reaches the document as it stands.
  const [born] = useState({ body, look });
  // `born` keeps its identity as long as the component is mounted, so a new body or theme leaves
  // the markup alone and the document isn't loaded again.
  const content = useMemo(() => ({ markup: recordDocument(born.body, born.look) }), [born]);
  // Both link hooks get the same ref and the same admission as the handlers below, and the task's
  // own id goes along with the first.
  const taskLinks = useTaskLinks({ frame: shown, isAdmitted: isShown, ownTaskId: taskId });
  const entryLinks = useEntryLinks({ frame: shown, isAdmitted: isShown });
  const spec: FrameMountSpec = {
    ...taskLinks,
    ...entryLinks,
    onDrawn,
    onUnresponsive: onStopped,
    // Escape belongs to the record and stops here. Any other key is offered to the app together
    // with the frame's name, or null when there is no element.
    onKey(press) {
      if (!isShown) return;
      if (press.key === 'Escape') onEscape();
      else ambrovex.keyboard.offer(press, shown.current?.element()?.name ?? null).catch(ignored);
    },
    // A press inside a frame raises no event in the page around it, so one is dispatched on the
    // frame's element for the page to hear.
    onPointer(pressed) {
      if (isShown) shown.current?.element()?.dispatchEvent(pointerInBody(pressed));
    },
    onLink(href) {
      if (!isShown || !isSafeCardHref(href)) return;
      // The address has passed the check by now, and the page opens through the gesture helper,
      // which looks the frame up when it needs it.
      whenPressedInFrame(
        () => shown.current?.element() ?? null,
        () => openPage(href),
      );
    },
  };
  return (
    <FrameView
      ref={shown}
      content={content}
      spec={spec}
      title={title}
      theme={look.theme}
      colors={look.colors}
      width="regular"
      isHeld={!isShown}
      minHeight={0}
      state={body}
    />
  );
}

/**
 * The body travels as JSON in a script element that the browser doesn't run. A plain `</script>`
 * within a crewmate's text would end that element early, which is why it goes through
 * `scriptSafeJson`. The colors follow the sheet, so they win over rules of equal weight.
 */
function recordDocument(body: RecordBody, { theme, colors }: ReturnType<typeof frameLook>): string {
  return buildFrameDocument({
    theme,
    language: currentLanguage(),
    csp: RECORD_FRAME_CSP,
    held: false,
    style: `${RECORD_SHEET}\n${colors}`,
    html: `<div id="${RECORD_ROOT_ID}"></div><script type="application/json" id="${RECORD_BODY_ID}">${scriptSafeJson(body)}</script>`,
    script: RECORD_SCRIPT,
  });
}
