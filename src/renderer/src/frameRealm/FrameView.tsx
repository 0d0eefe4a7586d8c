import { type Ref, useEffect, useId, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { showInFrame } from '../../../main/webview/page/frames.ts';
import type { FrameTheme } from '../../../shared/plugins/frameDocument.ts';
import { ignored } from '../common/ignored.ts';
import { FRAME_ALLOW, FRAME_SANDBOX } from './containment.ts';
import { isEscapeTaken } from './escapeInFrame.ts';
import { FrameController, type FrameMountSpec } from './frameController.ts';
import type { FrameHome } from './frameHome.ts';
import { noteFrame } from './shownFrames.ts';

/** What a frame shows: a document's whole markup, or the address that serves one until it is let go. */
export type FrameContent =
  | { readonly markup: string }
  | { readonly serve: () => Promise<{ readonly address: string; readonly letGo: () => void }> };

export interface ShownFrame {
  readonly controller: FrameController;
  /** The element now: a document that stopped gets a new one. */
  readonly element: () => HTMLIFrameElement | null;
}

export interface FrameViewProps {
  readonly content: FrameContent;
  readonly spec: FrameMountSpec;
  /** Names the frame for assistive technology. */
  readonly title: string;
  readonly theme: FrameTheme;
  /** The window's colours and typefaces, as a style rule. */
  readonly colors: string;
  readonly width: string;
  /** The document is drawn ahead and waits. */
  readonly isHeld: boolean;
  readonly minHeight: number;
  /** As tall as the place that it stands in, whatever its document asks for. */
  readonly fills?: boolean;
  /** It is raised over everything, and fills the window. */
  readonly isFull?: boolean;
  /** What a document of the app's own draws; a new value reaches it as it stands. */
  readonly state?: unknown;
  /** For a document that is granted something of the home. */
  readonly home?: FrameHome | undefined;
  /** The content could not be served. */
  readonly onRefused?: (error: unknown) => void;
  readonly ref?: Ref<ShownFrame>;
}

const FULL_LOOK = {
  position: 'fixed',
  inset: 0,
  display: 'block',
  width: '100%',
  height: '100%',
  margin: 0,
  padding: 0,
  border: 0,
  background: 'var(--bg-1)',
} as const;

/**
 * A frame that is as tall as its document. A document that stops answering is loaded anew once; when the next one stops
 * too, the frame gives up and says so.
 */
export function FrameView({
  content,
  spec,
  title,
  theme,
  colors,
  width,
  isHeld,
  minHeight,
  fills = false,
  isFull = false,
  state,
  home,
  onRefused,
  ref,
}: FrameViewProps) {
  const name = useId();
  const frame = useRef<HTMLIFrameElement>(null);
  const [height, setHeight] = useState(minHeight);
  const [attempt, setAttempt] = useState(0);
  const now = useRef({ spec, onRefused, attempt, isHeld });
  now.current = { spec, onRefused, attempt, isHeld };

  const [controller] = useState(
    () =>
      new FrameController(
        () => ({
          ...now.current.spec,
          onResize: (reported) => {
            setHeight(frameHeight(reported, minHeight));
            now.current.spec.onResize?.(reported);
          },
          onKey: (press) => {
            // A script can say so of any key. Where its frame has no keyboard, nobody pressed one.
            if (frame.current === null || document.activeElement !== frame.current) return;
            const isLeaving = press.key === 'Escape' && !press.composing && !now.current.isHeld;
            if (!isLeaving || !isEscapeTaken(frame.current)) now.current.spec.onKey?.(press);
          },
          onUnresponsive: () => {
            if (now.current.attempt === 0) setAttempt(1);
            else now.current.spec.onUnresponsive?.();
          },
        }),
        {
          post: (message) => frame.current?.contentWindow?.postMessage(message, '*'),
          home,
          isPaused: () => document.hidden,
        },
      ),
  );
  useImperativeHandle(ref, () => ({ controller, element: () => frame.current }), [controller]);

  useLayoutEffect(() => {
    const hear = ({ source, data }: MessageEvent) => {
      if (source !== null && source === frame.current?.contentWindow) controller.receive(data);
    };
    addEventListener('message', hear);
    return () => {
      removeEventListener('message', hear);
      controller.dispose();
    };
  }, [controller]);
  useLayoutEffect(() => controller.setTheme(theme, colors), [controller, theme, colors]);
  useLayoutEffect(() => controller.setWidth(width), [controller, width]);
  useLayoutEffect(() => controller.setHeld(isHeld), [controller, isHeld]);
  useLayoutEffect(() => controller.setState(state), [controller, state]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads the same content anew.
  useEffect(() => {
    const element = frame.current;
    if (!element) return;
    noteFrame(element, controller);
    controller.expectDocument();
    controller.watch();
    if ('markup' in content) {
      showInFrame(element, content);
      return;
    }
    let isGone = false;
    const served = content.serve();
    element.dataset.frameMountPending = '';
    served.then(
      ({ address }) => {
        delete element.dataset.frameMountPending;
        if (!isGone) showInFrame(element, { address });
      },
      (error) => {
        if (!isGone) now.current.onRefused?.(error);
      },
    );
    return () => {
      isGone = true;
      served.then(({ letGo }) => letGo(), ignored);
    };
  }, [controller, content, attempt]);

  return (
    // biome-ignore lint/a11y/useIframeTitle: The browser shows a title to a pointer that rests there while it loads.
    <iframe
      key={attempt}
      ref={frame}
      name={name}
      aria-label={title}
      sandbox={FRAME_SANDBOX}
      allow={FRAME_ALLOW}
      className="frame-view"
      style={
        isFull
          ? FULL_LOOK
          : {
              display: 'block',
              width: '100%',
              height: fills ? '100%' : height,
              border: 0,
              background: 'none',
            }
      }
    />
  );
}

/** Far above anything to read: a document that asks for more is mistaken. */
const FRAME_HEIGHT_MAX = 200_000;

/** The height in pixels that a document asks for, within reason; never less than the floor. */
export function frameHeight(reported: number, floor: number): number {
  return Math.max(floor, Math.min(Math.ceil(reported), FRAME_HEIGHT_MAX));
}
