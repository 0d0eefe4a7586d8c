import type { PanelStop } from '../../../shared/panels/snapshot.ts';

const WHY: Readonly<Record<PanelStop['reason'], string>> = {
  unresponsive: 'it stopped responding',
  exited: 'its process ended on its own',
};

/** A panel's server module runs no longer, and whoever calls it or starts it is told why. */
export class PanelStoppedError extends Error {
  override readonly name = 'PanelStoppedError';

  /** For a call or a start that waited as it stopped. */
  static now(reason: PanelStop['reason']): PanelStoppedError {
    return new PanelStoppedError(`The panel's server was stopped: ${WHY[reason]}.`);
  }

  /** For calls of one that was replaced, or that nobody wants any more. */
  static ended(): PanelStoppedError {
    return new PanelStoppedError("The panel's server was ended.");
  }

  /** For whoever comes later. */
  static since({ reason }: Pick<PanelStop, 'reason'>): PanelStoppedError {
    return new PanelStoppedError(
      `The panel's server is stopped, since ${WHY[reason]}. "Retry" on the panel starts it again.`,
    );
  }
}
