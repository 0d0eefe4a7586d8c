import { useSyncExternalStore } from 'react';
import { FramedPanelBody } from '../frame/FramedPanelBody.tsx';
import { sidePanelOf } from './personalPlugins.ts';
import { personalPanels } from './personalSnapshot.ts';
import './PanelDrafts.css';

/**
 * Panels that a crewmate builds, each drawn as its rail would, out of sight: what comes of it is told to the crewmate. The rails
 * keep what they had until it is placed.
 */
export function PanelDrafts() {
  const heard = useSyncExternalStore(personalPanels.subscribe, personalPanels.get);
  return heard?.snapshot.drafts.map((view) => {
    const panel = sidePanelOf(view);
    return (
      <div key={view.id} className="panel-draft" data-panel-draft={view.id} inert aria-hidden="true">
        <FramedPanelBody panel={{ ...panel, frame: { ...panel.frame, draft: true } }} />
      </div>
    );
  });
}
