import { type RefObject, useEffect, useRef } from 'react';

/**
 * For the control that opened a step: it has the focus again once the step is closed. Where the step made it needless,
 * another control of its row has it.
 */
export function useFocusBack<Opener extends HTMLElement>(
  isOpen: boolean,
  instead?: RefObject<HTMLElement | null>,
): RefObject<Opener | null> {
  const opener = useRef<Opener>(null);
  const wasOpen = useRef(isOpen);
  useEffect(() => {
    if (wasOpen.current && !isOpen) (opener.current ?? instead?.current)?.focus();
    wasOpen.current = isOpen;
  }, [isOpen, instead]);
  return opener;
}

/** For a step that goes with all around it once the service is connected: the row that came then has the focus. */
export function useFocusOnRow(isOpen: boolean, id: string): void {
  const isStepOpen = useRef(isOpen);
  useEffect(() => {
    isStepOpen.current = isOpen;
  }, [isOpen]);
  useEffect(
    () => () => {
      if (!isStepOpen.current) return;
      const find = (mark: string) =>
        document.querySelector<HTMLElement>(`[data-integration-${mark}="${id}"]`);
      (find('next') ?? find('toggle'))?.focus();
    },
    [id],
  );
}
