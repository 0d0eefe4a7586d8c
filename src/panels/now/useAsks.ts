import type { PanelProps } from '@ambrovex/contracts';
import { useEffect, useRef } from 'react';

/** Does what the panel's header buttons and commands ask for, each press once. */
export function useAsks(
  { asks }: Pick<PanelProps, 'asks'>,
  acts: Readonly<Record<string, () => void>>,
): void {
  const heard = useRef<PanelProps['asks']>({});
  useEffect(() => {
    const before = heard.current;
    heard.current = asks;
    for (const [name, act] of Object.entries(acts)) {
      if ((asks[name] ?? 0) > (before[name] ?? 0)) act();
    }
  });
}

/** Follows the captain's keyboard into the panel. */
export function useFocusAsk(focus: number, take: () => void): void {
  const heard = useRef(0);
  useEffect(() => {
    if (focus === heard.current) return;
    heard.current = focus;
    take();
  });
}
