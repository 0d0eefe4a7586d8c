/*
 * Runs the code that files and starts tasks over a real record, inbox, card store and workspace,
 * while routing, accounts, quotas and conversations are answered by small objects that a test can
 * steer. A start can be made to halt for good at the account pick, after its copy is made, or
 * before its conversation opens. What happens on the way is gathered in lists for the test to
 * read. A restart builds the starts anew over the same database and folders, so a test can see
 * what the next run makes of what a halted one left behind.
 */
import { join } from 'node:path';
import { KeptCardFiles } from '../../src/core/cards/keptFiles.ts';
import { appPathsFor } from '../../src/core/common/paths.ts';
import { QueueOfOne } from '../../src/core/common/queueOfOne.ts';
import type { TaskRuntime } from '../../src/core/crew/crewCore.ts';
import { createStarts } from '../../src/core/crew/starting/createStarts.ts';
import type { Decisions } from '../../src/core/decisions/decision.ts';
import type { RoutePreview, RouteResult } from '../../src/core/routing/routing.ts';
import { CardStore } from '../../src/core/storage/cards/cardStore.ts';
import { InboxStore } from '../../src/core/storage/inbox/inboxStore.ts';
import { renderWake } from '../../src/core/wakes/renderWake.ts';
import type { TypedWake } from '../../src/core/wakes/wake.ts';
import { workspaceService } from '../../src/core/workspace/workspaceService.ts';
import type { RepoView } from '../../src/shared/records/repo.ts';
import type { WorkShape } from '../../src/shared/records/workShape.ts';
import { repository } from './gitRepos.ts';
import { ONLY_HERE } from './onlyHere.ts';
import { TestTasks } from './testTasks.ts';

const SERVED: RouteResult = {
  choice: { provider: 'xai', id: 'grok' },
  bucket: 'high',
  servedBucket: 'high',
  rule: 'R8',
  reasons: [],
};

/** Filing and starting over real tasks, lanes and working copies, with conversations that the test decides on. */
export class StartingCrew {
  readonly tasks = new TestTasks();
  /**
   * Fields are set from top to bottom, so tasks has to stand above the inbox and the cards, which
   * take its database.
   */
  readonly inbox = new InboxStore(this.tasks.db, () => this.tasks.now);
  readonly cards = new CardStore(this.tasks.db);
  readonly workspace;
  readonly projectDir: string;
  /** Where the project also lives. */
  origin: string | null = null;
  /** The tasks whose conversations were opened, in order. */
  readonly opened: string[] = [];
  readonly ended: string[] = [];
  readonly told: string[] = [];
  readonly notes: string[] = [];
  /** The shapes that were routed. */
  readonly routed: WorkShape[] = [];
  /**
   * Laid over the usual preview last, so whatever is set here wins, the result included. It is
   * read at each preview and may change between starts.
   */
  route: Partial<RoutePreview> & { readonly result?: RouteResult } = {};
  /** Says the kind of work; nobody does unless a test lets somebody. */
  decide: Decisions['decide'] = () => Promise.reject(new Error('no models'));
  /**
   * A reference is valid if it is a key here, and its gate is cleared if the value is true: one
   * set to false is known but still closed.
   */
  quotaScopes = new Map<string, boolean>();
  /**
   * Runs once the task is already listed in opened, so an opening that rejects here still leaves
   * its id there.
   */
  open: (taskId: string) => Promise<void> = async () => {};
  /** Where the next start stands still for good, as one does that dies with its process. */
  diesAt: 'route' | 'copy' | 'open' | undefined;
  readonly died = Promise.withResolvers<void>();
  /**
   * A restart replaces this, so read it from the crew each time instead of keeping it.
   */
  members;
  readonly #folder: string;
  readonly #copies: Promise<unknown>[] = [];
  /** One run of the app: nothing new begins in it once it has died. */
  #life = { isOver: false };

  constructor(folder: string) {
    this.#folder = folder;
    const { tasks } = this;
    this.projectDir = repository(join(folder, 'project'));
    tasks.addRepo('r1', 'PRJ', { delivery: 'direct-pr' });
    this.workspace = workspaceService(
      {
        worktreesDir: join(folder, 'worktrees'),
        worktreeTrashDir: join(folder, 'trash'),
        worktreePoolDir: join(folder, 'pool'),
        defaultWorkspaceDir: join(folder, 'default'),
      },
      { pool: false },
    );
    // Comes last because #start reads the workspace made just above.
    this.members = this.#start();
  }

  /** As the app's next start does, over the same record and folders. */
  restart(): void {
    this.diesAt = undefined;
    // Emptied in place, so opened speaks of the new run alone; told, notes, routed and ended go on
    // growing across runs.
    this.opened.length = 0;
    this.tasks.restart();
    this.members = this.#start();
  }

  /**
   * Returns at once unless the test chose this place; otherwise it ends the run and never comes
   * back to its caller.
   */
  async #standStill(place: StartingCrew['diesAt']): Promise<void> {
    if (this.diesAt !== place) return;
    // Set before the copies are awaited: from here on this run begins no further copy, so the list
    // read next is complete.
    this.#life.isOver = true;
    // What git was doing ends with the app.
    await Promise.allSettled(this.#copies);
    // Told only after git has settled, so a test that waits for it can restart without an old copy
    // still being written.
    this.died.resolve();
    // This promise never settles, so the start neither goes on nor fails, and no error handling of
    // its callers gets to tidy up.
    await new Promise(() => {});
  }

  #start() {
    const { tasks, inbox, workspace } = this;
    // The closures below keep this object of their own run. After a restart #life is another one,
    // and the old run must stay over.
    const life = { isOver: false };
    this.#life = life;
    const preview = (shape: WorkShape): RoutePreview => ({
      result: SERVED,
      reasons: [],
      preferenceRank: 0,
      requiresReasoningWait: false,
      ...(shape.override_model_id && { named: { model: shape.override_model_id, served: true } }),
      ...this.route,
    });
    const { service } = tasks;
    return createStarts(
      {
        tasks: service,
        inbox,
        repos: {
          get: (id) => this.#repo(id),
          list: () => [...tasks.repos.keys()].flatMap((id) => this.#repo(id) ?? []),
        },
        taskCopies: tasks.copies,
        workPlaces: ONLY_HERE,
        cardStore: this.cards,
        cardFiles: new KeptCardFiles(appPathsFor(this.#folder)),
        workspace: {
          ...workspace,
          createTaskWorktree: async (...request) => {
            // Other starts of the same run may still arrive here after one has halted; they stand
            // still too.
            if (life.isOver) await new Promise(() => {});
            const made = workspace.createTaskWorktree(...request);
            // Listed before it is awaited, so a halt at another place waits for this copy as well.
            this.#copies.push(made);
            const copy = await made;
            await this.#standStill('copy');
            return copy;
          },
        },
        closedCopies: { remove: async (taskId) => this.ended.push(`copy of ${taskId}`) > 0 },
        decisionModels: { decide: (...asked) => this.decide(...asked) },
        taskRouter: {
          prepare: async (options) => ({ ...options, placed: { running: [], drawn: [] } as never }),
          preview: (_, shape) => preview(shape),
          decide: (_id, _prompt, shape) => {
            this.routed.push(shape);
            return preview(shape).result;
          },
          holdsAtALevel: () => true,
          servedChoice: () => undefined,
        },
        taskAccounts: {
          selectForSpawn: async () => 'grok-1',
          // A halt at 'route' comes before any account is handed out.
          pickForSpawn: async () => {
            await this.#standStill('route');
            return { accountId: 'grok-1', record() {}, selected() {} };
          },
          reselectForResume: async (_, accountId) => ({ accountId, changed: false }),
          servingState: () => ({}),
          servesNow: () => true,
          labelOf: () => undefined,
        },
        routeOrder: new QueueOfOne(),
        quotaGates: {
          quotaGateRefValid: (ref) => this.quotaScopes.has(ref),
          quotaGateCleared: (ref) => this.quotaScopes.get(ref) === true,
        },
        forgeSignIns: { knownHosts: () => [] },
        ticker: { now: () => tasks.now },
      },
      {
        conversations: {
          open: async ({ id }) => {
            await this.#standStill('open');
            this.opened.push(id);
            await this.open(id);
            return {} as TaskRuntime;
          },
        },
        briefParts: [],
        tellSteerwright: (wake: TypedWake, taskId) => {
          // A wake with a once key that the inbox already knows for this task is neither queued
          // nor told again.
          if (wake.once && inbox.woken(taskId, wake.once)) return;
          inbox.enqueueWake('steerwright', wake, 'agent', taskId);
          this.told.push(renderWake({ ...wake, text: undefined }));
        },
        tellCaptain: (text) => void this.notes.push(text),
      },
    );
  }

  /** The brief that lies on a task's lane. */
  brief(taskId: string): string {
    const rows = this.inbox.allFor(taskId).filter(({ ref }) => ref === 'brief');
    // No brief is as wrong as two: a start that is repeated after a restart must not lay a second
    // one.
    if (rows.length !== 1) throw new Error(`Task ${taskId} has ${rows.length} briefs on its lane`);
    return rows.map(renderWake).join('');
  }

  /**
   * Every repo shares the one project folder, and origin is read at each call, so a test may set
   * it later. An unknown id gives undefined.
   */
  #repo(id: string): RepoView | undefined {
    const repo = this.tasks.repos.get(id);
    return repo && ({ ...repo, path: this.projectDir, origin: this.origin } as RepoView);
  }
}
