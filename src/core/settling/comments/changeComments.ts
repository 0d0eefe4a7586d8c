import { z } from 'zod';
import { fenceOutside } from '../../common/fenceOutside.ts';
import { SUPERVISOR_STEER } from '../../crew/crewCore.ts';
import type { PullComment } from '../../forge/forge.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'changes' | 'crew' | 'now' | 'tasks'>;

/** The wake that runbooks turn on, and that a crewmate must have been told of. */
export const CHANGE_COMMENTS = 'change-comments';
/** How long a change is left alone between two looks. */
const LOOK_MS = 3 * 60_000;

/** Up to where the comments of a change were read: its time then, and the newest comment of each kind. */
const readingSchema = z.object({ at: z.string().optional(), newest: z.record(z.string(), z.number()) });
type Reading = z.infer<typeof readingSchema>;

/** Wakes crewmates with what others write on their pull requests, each comment once. */
export class ChangeComments {
  readonly #host: Host;
  readonly #isOn: () => boolean;
  readonly #looks = new Map<string, number>();

  constructor(host: Host, isOn: () => boolean) {
    this.#host = host;
    this.#isOn = isOn;
  }

  pass(now: number): void {
    if (!this.#isOn()) return;
    for (const { id, delivery } of this.#host.tasks.listLive()) {
      if (delivery?.prNumber === undefined || now - (this.#looks.get(id) ?? 0) < LOOK_MS) continue;
      this.#looks.set(id, now);
      void this.readTask(id).catch((error: unknown) =>
        console.error(`[settle] The comments on the change of task ${id} could not be read:`, error),
      );
    }
  }

  async readTask(taskId: string): Promise<void> {
    const { changes, tasks } = this.#host;
    const { prNumber, servedWakes } = tasks.get(taskId)?.delivery ?? {};
    const isTold = Array.isArray(servedWakes) && servedWakes.includes(CHANGE_COMMENTS);
    if (!this.#isOn() || !isTold || prNumber === undefined) return;
    const located = changes.locate(taskId);
    if (typeof located === 'string') return;
    const { forge } = located;
    if (forge.comments === undefined) return;
    const pull = await forge.pull(prNumber);
    const isRead = pull.updatedAt !== undefined && this.#reading(taskId).at === pull.updatedAt;
    if (pull.merged || pull.state === 'closed' || isRead) return;
    const comments = await forge.comments(prNumber);
    this.#tell(taskId, forge.label(pull), comments, pull.updatedAt);
  }

  /** The wake and how far it reads are one write, so that no end of the app tells a comment twice, or loses one. */
  #tell(taskId: string, change: string, comments: readonly PullComment[], at: string | undefined): void {
    const { crew, now, tasks } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return;
    const { newest } = this.#reading(taskId);
    // Read only now: the crewmate may have answered meanwhile.
    const own = task.delivery?.sentComments ?? [];
    const fresh = comments.filter(
      ({ id, reviewId, kind, body, standing }) =>
        id > (newest[kind] ?? 0) &&
        !own.includes(id) &&
        !(reviewId && own.includes(reviewId)) &&
        body.trim() !== '' &&
        isOfProject(standing),
    );
    const reading: Reading = { ...(at !== undefined && { at }), newest: newestOf(comments, newest) };
    const told = fresh.map(({ login: by, body, path }) => ({
      ...{ by, text: fenceOutside('pull-comment', now(), body) },
      ...(path !== undefined && { path }),
    }));
    const handOver = tasks.atomic(() => {
      tasks.delivery.recordChangeEvidence(taskId, { commentCursor: JSON.stringify(reading) });
      if (told.length === 0) return undefined;
      const wake = { facts: { kind: CHANGE_COMMENTS, change, comments: told } } as const;
      return crew.steer.keep(taskId, wake, SUPERVISOR_STEER);
    });
    void handOver?.(true);
  }

  #reading(taskId: string): Reading {
    try {
      return readingSchema.parse(JSON.parse(this.#host.tasks.get(taskId)?.delivery?.commentCursor ?? ''));
    } catch {
      return { newest: {} };
    }
  }
}

/** Anybody can write on an open project's pull request, but a crewmate has a shell: it hears those who could push. */
function isOfProject(standing: PullComment['standing']): boolean {
  return standing === 'admin' || standing === 'write';
}

function newestOf(comments: readonly PullComment[], before: Reading['newest']): Reading['newest'] {
  const newest = { ...before };
  for (const { kind, id } of comments) newest[kind] = Math.max(newest[kind] ?? 0, id);
  return newest;
}
