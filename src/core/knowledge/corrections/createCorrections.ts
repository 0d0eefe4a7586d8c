/*
 * Builds the parts that turn corrections into standing directions and joins them to the services
 * they need. The consumer judges messages and opens cases; the cases carry them on through offer
 * and save. Both work on one `CorrectionRows`, through which a message passes from one to the
 * other. Nothing is started here: `startCorrections` does that with the result.
 */
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import type { Decisions } from '../../decisions/decision.ts';
import type { CardStore } from '../../storage/cards/cardStore.ts';
import type { DecisionStore } from '../../storage/decisionStore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { RepoStore } from '../../storage/repoStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { StandingDirections } from '../standingDirections.ts';
import { CorrectionCases } from './correctionCases.ts';
import { CorrectionConsumer } from './correctionConsumer.ts';
import { CorrectionRows } from './correctionRows.ts';

export interface CorrectionsGround {
  readonly inbox: InboxStore;
  readonly decisionModels: Decisions;
  readonly decisions: Pick<DecisionStore, 'recordCorrection'>;
  readonly cards: CardService;
  readonly cardStore: CardStore;
  readonly tasks: TaskService;
  readonly repos: Pick<RepoStore, 'get'>;
  readonly knowledge: { readonly directions: StandingDirections };
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** What makes standing directions of the captain's corrections, once they say so. */
export function createCorrections(ground: CorrectionsGround) {
  const { tasks, repos, cards, cardStore, knowledge, broadcastEvent } = ground;
  // Passed on as a bare function, so it must work without its `ticker`.
  const { now } = ground.ticker;
  const rows = new CorrectionRows(ground.inbox);
  // Mind the names: the consumer's `decisions` are the models that answer, and its `records` are
  // the store called `decisions` here.
  const consumer = new CorrectionConsumer({
    ...{ rows, tasks, now },
    decisions: ground.decisionModels,
    records: ground.decisions,
  });
  const cases = new CorrectionCases({
    ...{ consumer, rows, cards, cardStore, tasks, now },
    // Undefined once the repository is gone. The name that tasks know the project by goes before
    // the repository's own.
    project(id) {
      const repo = repos.get(id);
      return repo && { id, name: tasks.projects.forRepo(id)?.name ?? repo.name };
    },
    directions: knowledge.directions,
    tell: (text) => broadcastEvent({ type: 'steerwright_note', text }),
  });
  // Reports directions to the cases even when they were saved by another way than an offer.
  knowledge.directions.witnessedBy((direction) => cases.heard(direction));
  return { corrections: { consumer, cases } };
}
