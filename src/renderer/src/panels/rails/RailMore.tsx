import { useState } from 'react';
import { createPortal } from 'react-dom';
import { panelRailFolded, panelRailMore } from '../../../../shared/i18n/messages.ts';
import { ChevronGlyph, PointMenu, useRestWords } from '../../design/index.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { railStore } from './railStore.ts';

export interface RailMoreProps {
  readonly host: HTMLElement;
  /** The panels that the rail has no room for. */
  readonly folded: readonly SidePanel[];
  /** Every panel that there is. */
  readonly known: readonly SidePanel[];
}

/** The one door to the panels that don't fit on a rail. The one that is picked there stays on the rail from then on. */
export function RailMore({ host, folded, known }: RailMoreProps) {
  const [at, setAt] = useState<{ readonly x: number; readonly y: number } | null>(null);
  const { trigger, words } = useRestWords<HTMLButtonElement>(panelRailFolded());
  const items = folded.map(({ id, title }) => ({ label: title, onPick: () => railStore.pick(id, known) }));
  return createPortal(
    <>
      <button
        type="button"
        {...trigger}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        onClick={({ currentTarget }) => {
          const { left: x, top: y } = currentTarget.getBoundingClientRect();
          setAt({ x, y });
        }}
      >
        {panelRailMore({ count: folded.length })}
        <ChevronGlyph size={14} />
      </button>
      {words}
      <PointMenu label={panelRailFolded()} items={items} at={at} onClose={() => setAt(null)} />
    </>,
    host,
  );
}
