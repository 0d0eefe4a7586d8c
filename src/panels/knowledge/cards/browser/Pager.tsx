import {
  formatNumber,
  knowledgePanelNext,
  knowledgePanelPrevious,
  knowledgePanelRange,
} from '@ambrovex/contracts';
import { Button } from '@ambrovex/ui';

/** The rows of one page, as the home hands them out. */
export const PAGE = 20;

export interface PagerProps {
  readonly page: number;
  readonly total: number;
  readonly onTurn: (page: number) => void;
}

/** Which rows of a long list are shown, and the way to the others. A list of one page has none. */
export function Pager({ page, total, onTurn }: PagerProps) {
  if (total <= PAGE) return null;
  const last = Math.ceil(total / PAGE) - 1;
  const range = {
    from: formatNumber(page * PAGE + 1),
    to: formatNumber(Math.min(total, (page + 1) * PAGE)),
    total: formatNumber(total),
  };
  return (
    <div className="know-pager">
      <span>{knowledgePanelRange(range)}</span>
      <Button size="sm" variant="ghost" disabled={page === 0} onClick={() => onTurn(page - 1)}>
        {knowledgePanelPrevious()}
      </Button>
      <Button size="sm" variant="ghost" disabled={page >= last} onClick={() => onTurn(page + 1)}>
        {knowledgePanelNext()}
      </Button>
    </div>
  );
}
