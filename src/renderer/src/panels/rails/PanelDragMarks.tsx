import type { PanelDrag } from './usePanelDrag.ts';

export interface PanelDragMarksProps {
  readonly drag: PanelDrag | null;
  readonly title: string;
  readonly within: Element | null;
}

/** What goes along with a panel that is held: its name, and the place where it would land. */
export function PanelDragMarks({ drag, title, within }: PanelDragMarksProps) {
  if (!drag) return null;
  const zoom = within?.currentCSSZoom ?? 1;
  return (
    <>
      {drag.zones.map(({ x, y, box }) => (
        <div key={`${x} ${y}`} className="side-panel-zone" style={inOwnPixels(box, zoom)} />
      ))}
      {drag.target && <div className="side-panel-target" style={inOwnPixels(drag.target.box, zoom)} />}
      <div data-panel-drag-ghost style={inOwnPixels({ left: drag.x, top: drag.y }, zoom)}>
        {title}
      </div>
    </>
  );
}

/** A box of the window as a style, whatever size the person draws everything at. */
function inOwnPixels(box: Readonly<Record<string, number>>, zoom: number) {
  return Object.fromEntries(Object.entries(box).map(([side, place]) => [side, place / zoom]));
}
