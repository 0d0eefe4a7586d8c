import { useEffect, useState } from 'react';
import type { PanelProps } from '../../../../shared/panels/contract.ts';
import { onPanelAsk, onPanelFocus } from './panelAsks.ts';

type Asked = Pick<PanelProps, 'asks' | 'askedBy' | 'focus'>;

const NOTHING: Asked = { asks: {}, askedBy: {}, focus: 0 };

/** What the captain has asked of a version of a panel while its body is drawn and `hears`, as that body is told of it. */
export function usePanelAsks(panelId: string, version: string, hears: boolean): Asked {
  const [asked, setAsked] = useState(NOTHING);
  const [asksOf, setAsksOf] = useState(version);
  if (asksOf !== version) {
    // The page of a new version would do all of it once more.
    setAsksOf(version);
    setAsked(NOTHING);
  }
  useEffect(() => {
    if (!hears) return;
    const ends = [
      onPanelAsk(panelId, ({ name, via }) =>
        setAsked(({ asks, askedBy, focus }) => ({
          asks: { ...asks, [name]: (asks[name] ?? 0) + 1 },
          askedBy: { ...askedBy, [name]: via },
          focus,
        })),
      ),
      onPanelFocus(panelId, () => setAsked((now) => ({ ...now, focus: now.focus + 1 }))),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [panelId, hears]);
  return asked;
}
