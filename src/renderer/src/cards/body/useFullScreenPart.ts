import { type RefObject, useCallback, useEffect, useState } from 'react';
import { takeEscape } from '../../frameRealm/escapeInFrame.ts';
import type { ShownFrame } from '../../frameRealm/FrameView.tsx';

/** Lets a part of a body fill the window: its frame is raised over everything where it stands, so it isn't loaded anew. */
export function useFullScreenPart(frame: RefObject<ShownFrame | null>, isAdmitted: boolean) {
  const [isAsked, setAsked] = useState(false);
  const isFull = isAsked && isAdmitted;
  const expand = useCallback((expanded: boolean) => setAsked(expanded), []);
  useEffect(() => {
    const element = frame.current?.element();
    const controller = frame.current?.controller;
    if (!isFull || !element) return;
    element.popover = 'manual';
    element.showPopover();
    controller?.setExpanded(true);
    const letGo = takeEscape(() => {
      setAsked(false);
      return true;
    });
    return () => {
      letGo();
      controller?.setExpanded(false);
      if (element.isConnected) element.hidePopover();
      element.popover = null;
    };
  }, [frame, isFull]);
  return { isFull, expand };
}
