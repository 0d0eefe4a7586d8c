import type { PersonalSnapshot } from '../../../../shared/panels/snapshot.ts';
import { createPanelSource } from '../host/panelSource.ts';

export interface HeardPanels {
  readonly snapshot: PersonalSnapshot;
  /** Why this window left panels out, by their ids. */
  readonly leftOut: ReadonlyMap<string, string>;
}

const heard = createPanelSource<HeardPanels>();

/** The panels that aren't the app's own, as the home last told of them. */
export const personalPanels = heard.source;
export const hearPersonalPanels = heard.set;
