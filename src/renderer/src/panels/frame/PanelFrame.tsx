/*
 * Draws one page of a panel's, on a rail or in a card, and answers what the page asks for. The
 * frame's fields, the card's view and `fills` make up the content; `state` goes in beside it and
 * can change without a new page. What comes back from the page passes through `spec`: actions,
 * sizes, keys, pointer presses and links. A failure replaces the page with words and is told to
 * whoever listens.
 */
import { type ReactNode, useMemo, useRef, useState } from 'react';
import { isSafeCardHref } from '../../../../shared/cardMarkup/links.ts';
import { errorWords } from '../../../../shared/common/errorWords.ts';
import { panelUnresponsive } from '../../../../shared/i18n/messages.ts';
import type { PanelViewState } from '../../../../shared/panels/frameConfig.ts';
import { pointerInBody } from '../../cards/body/pointerInBody.ts';
import { ignored } from '../../common/ignored.ts';
import { Empty } from '../../design/index.ts';
import { noteDroppedLink } from '../../frameRealm/droppedLink.ts';
import { type FrameContent, FrameView, type ShownFrame } from '../../frameRealm/FrameView.tsx';
import type { FrameMountSpec } from '../../frameRealm/frameController.ts';
import { frameLook } from '../../frameRealm/frameLook.ts';
import { pressedInFrame } from '../../frameRealm/gestures.ts';
import { placeInWindow } from '../../frameRealm/placeInWindow.ts';
import { useShellStore } from '../../state/shell.ts';
import { openPage } from '../../taskFacts/TaskLinks.tsx';
import type { SidePanel } from '../host/pluginManifest.ts';
import { frameHome } from './frameHome.ts';
import { LinkQuestion } from './LinkQuestion.tsx';
import { mountedPage } from './mountedPage.ts';
import { panelActionsOf, runPanelAction } from './panelActionsOf.ts';
import type { PanelBody } from './panelBodies.ts';

export interface PanelFrameProps {
  readonly panel: SidePanel;
  /** The card that the page draws, and by which view; without it, it is the panel on its rail. */
  readonly card?: { readonly id: string; readonly view: string };
  readonly title: string;
  readonly state: PanelViewState;
  /** It is as tall as its place, and scrolls by itself. */
  readonly fills: boolean;
  readonly isHeld?: boolean;
  readonly onDrawn?: () => void;
  /** Hears how its page stands. */
  readonly onBody?: (body: Partial<PanelBody>) => void;
  readonly onEscape?: () => void;
}

/** A page of a panel's, in a frame that is granted what its manifest declares and nothing else. */
export function PanelFrame(props: PanelFrameProps): ReactNode {
  const { panel, card, title, state, fills, isHeld = false, onDrawn, onBody, onEscape } = props;
  const { id, frame, fault: refusal, attribution } = panel;
  const shown = useRef<ShownFrame>(null);
  const { theme, colors } = useShellStore((shell) => frameLook(shell.appearance));
  // Nothing here clears it, so a failed page stays failed until the component is mounted anew, as
  // `FramedPanelBody` does by its key for each version.
  const [fault, setFault] = useState<string>();
  const [link, setLink] = useState<string>();
  const view = card && { view: card.view };
  // Callers may pass a new `card` object at each render, so the content hangs on this text and is
  // mounted again only when the text differs. The card's id isn't in it; only its view is.
  const asked = JSON.stringify({ kind: 'panel', id, ...frame, ...view, ...(fills && { fill: true }) });
  const content = useMemo((): FrameContent => mountedPage(JSON.parse(asked)), [asked]);
  // Stands below all the hooks, which must run in the same order at each render.
  if (refusal !== null || fault !== undefined) return <Empty>{refusal ?? fault}</Empty>;

  // Calls `onDrawn` as well, since a card waits for it to become ready and would otherwise wait
  // for a page that never draws.
  const fail = (words: string) => {
    setFault(words);
    onBody?.({ state: 'failed', why: words });
    onDrawn?.();
  };
  // Looked up at each call: the frame isn't there yet while this renders.
  const element = () => shown.current?.element() ?? null;
  const isPressed = () => pressedInFrame(element);
  const actions = panelActionsOf({
    panel,
    ...(card && { card: card.id }),
    isPressed,
    // Null takes an earlier failure back, and the page counts as drawn again.
    onReport: (why) => onBody?.(why === null ? { state: 'drawn' } : { state: 'failed', why }),
    boxOf(place) {
      const drawn = element();
      return drawn ? placeInWindow(drawn, place) : undefined;
    },
  });
  const spec: FrameMountSpec = {
    pluginId: id,
    reads: frame.reads,
    grant: { sql: frame.sql },
    store: { extensionId: id, ...(frame.draft && { draft: true }) },
    actions: Object.keys(actions),
    onAction: (action, value) => runPanelAction(actions, action, value),
    onUnresponsive: () => fail(panelUnresponsive()),
    ...(onDrawn && { onDrawn }),
    onResize: (height) => onBody?.({ size: { height, width: element()?.clientWidth ?? 0 } }),
    // A held page's keys are dropped. Escape goes to `onEscape` where there is one, as in a card;
    // on a rail it is offered to the program like any other key.
    onKey(press) {
      if (isHeld) return;
      if (press.key === 'Escape' && onEscape) onEscape();
      else ambrovex.keyboard.offer(press, element()?.name ?? null).catch(ignored);
    },
    onPointer: (pressed) => void element()?.dispatchEvent(pointerInBody(pressed)),
    // The address is checked before the press, and both before anything opens. A panel without an
    // attribution opens its link at once; any other asks first, showing the address in its parsed
    // form, where a host with letters outside ASCII reads as Punycode.
    onLink: async (href) => {
      if (!isSafeCardHref(href)) noteDroppedLink(href, 'a panel opens only secure pages');
      else if (!(await isPressed())) noteDroppedLink(href, 'nobody pressed it');
      else if (attribution === null) openPage(href);
      else setLink(new URL(href).href);
    },
  };
  const leaveLink = () => setLink(undefined);
  return (
    <>
      <FrameView
        ref={shown}
        content={content}
        spec={spec}
        title={title}
        theme={theme}
        colors={colors}
        width={card ? 'card' : 'panel'}
        isHeld={isHeld}
        minHeight={0}
        fills={fills}
        state={state}
        home={frameHome}
        onRefused={(error) => fail(errorWords(error))}
      />
      {link !== undefined && attribution !== null && (
        <LinkQuestion
          address={link}
          by={attribution}
          onOpen={() => {
            leaveLink();
            openPage(link);
          }}
          onClose={leaveLink}
        />
      )}
    </>
  );
}
