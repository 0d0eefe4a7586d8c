/*
 * Stacks the blocks it is given in one column and leaves out those that are missing.
 */
import type { ReactNode } from 'react';

export interface IntelligenceBoardProps {
  readonly steerwrightModel: ReactNode;
  readonly models?: ReactNode;
  readonly additionalSettings?: ReactNode;
}

/** What the crew thinks with, in one column. */
export function IntelligenceBoard({ steerwrightModel, models, additionalSettings }: IntelligenceBoardProps) {
  // The order of the keys is the order on the page, and their names end up in
  // `data-intelligence-block`.
  const blocks = { 'steerwright-model': steerwrightModel, models, 'additional-settings': additionalSettings };
  return (
    <div className="intelligence-board" data-intelligence-board>
      {Object.entries(blocks).map(
        ([name, block]) =>
          block && (
            <div key={name} data-intelligence-block={name}>
              {block}
            </div>
          ),
      )}
    </div>
  );
}
