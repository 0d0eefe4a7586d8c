import { liveStage } from '../character/liveStage.ts';
import { shellStore } from '../state/shell.ts';
import { followCrew } from './followCrew.ts';

/** The crew of this page's stage. It lives beside all that is drawn of it. */
export const liveCrew = followCrew(liveStage.clock, shellStore, ambrovex);
liveStage.orbits = liveCrew;

// Nobody saw what happened while the page was hidden: it isn't played once it shows again.
document.addEventListener('visibilitychange', () => {
  if (document.hidden) return;
  liveCrew.update(liveStage.clock.now, true);
  liveCrew.takeCues();
});
