import { PanelDrafts } from './personal/PanelDrafts.tsx';
import { Rails } from './rails/Rails.tsx';

/** All panels that the window draws: those on its rails, and those that a crewmate still builds. */
export function Panels() {
  return (
    <>
      <Rails />
      <PanelDrafts />
    </>
  );
}
