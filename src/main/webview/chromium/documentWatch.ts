import type { DevToolsPipe, DevToolsSession } from '../devtools/pipe.ts';
import type { KeyChord } from '../page/keys.ts';
import type { WatchMessage } from '../page/watchDocument.ts';
import { ignoreEnd } from './browser.ts';
import { WATCH_BINDING, WATCH_WORLD, watchSource } from './injected.ts';

interface WatchedProcess {
  readonly session: DevToolsSession;
  /** The script that begins each of its documents. */
  script: Promise<{ readonly identifier: string }>;
}

/** Stands between the person and every document of a page, each of which can run in a process of its own. */
export class DocumentWatch {
  /** Resolves when the page's next document will be watched. */
  readonly ready: Promise<unknown>;
  readonly #pipe: DevToolsPipe;
  readonly #platform: NodeJS.Platform;
  readonly #hear: (message: WatchMessage) => void;
  readonly #processes = new Map<string, WatchedProcess>();
  #keys: readonly KeyChord[] | 'all';

  constructor(
    pipe: DevToolsPipe,
    pageSession: string,
    options: {
      readonly platform: NodeJS.Platform;
      readonly keys: readonly KeyChord[] | 'all';
      hear(message: WatchMessage): void;
    },
  ) {
    this.#pipe = pipe;
    this.#platform = options.platform;
    this.#keys = options.keys;
    this.#hear = options.hear;
    this.ready = this.#watch(pageSession);
  }

  /** Resolves when the page's own process follows: a frame that hangs must not hold up anything. */
  async takeKeys(keys: readonly KeyChord[] | 'all'): Promise<void> {
    this.#keys = keys;
    const replace = async (process: WatchedProcess) => {
      const before = process.script;
      process.script = this.#addScript(process.session);
      await process.script;
      ignoreEnd(process.session.send('Page.removeScriptToEvaluateOnNewDocument', await before));
    };
    const [page, ...frames] = [...this.#processes.values()].map(replace);
    ignoreEnd(...frames);
    await page?.catch(() => {});
  }

  /** Watches the documents of one process. */
  #watch(sessionId: string): Promise<unknown> {
    const session = this.#pipe.session(sessionId);
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === WATCH_BINDING) this.#hear(JSON.parse(payload));
    });
    session.on('Target.detachedFromTarget', (frame) => this.#processes.delete(frame.sessionId));
    ignoreEnd(
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: WATCH_BINDING, executionContextName: WATCH_WORLD }),
    );
    const script = this.#addScript(session);
    this.#processes.set(sessionId, { session, script });
    this.#letRun(session);
    return script;
  }

  /** Lets a target begin, and sees to the frames and workers that it starts: each is held until it is let run. */
  #letRun(session: DevToolsSession): void {
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      if (targetInfo.type === 'iframe') ignoreEnd(this.#watch(sessionId));
      else this.#letRun(this.#pipe.session(sessionId));
    });
    ignoreEnd(
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
      session.send('Runtime.runIfWaitingForDebugger'),
    );
  }

  #addScript(session: DevToolsSession): Promise<{ readonly identifier: string }> {
    return session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: watchSource(this.#keys, this.#platform),
      worldName: WATCH_WORLD,
      runImmediately: true,
    });
  }
}
