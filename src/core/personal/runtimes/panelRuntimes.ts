import type { HostChildSpawner } from '../../host.ts';
import type { PanelServerIdentity, PanelServerServices } from '../extensions/panelServers.ts';
import { PanelRuntime, type PanelRuntimeOptions } from './panelRuntime.ts';
import { PanelStoppedError } from './panelStoppedError.ts';
import { RUNTIME_SETTINGS, SYSTEM_CLOCK } from './panelWatch.ts';

export interface PanelStartOptions {
  /** Somebody else wrote the module: it reads nothing of the captain's, and reaches no program and no network. */
  readonly confined?: boolean;
}

export interface PanelRuntimesOptions extends Partial<Omit<PanelRuntimeOptions, 'stops' | 'onOver'>> {
  readonly stops: PanelRuntimeOptions['stops'];
  /** What starts the process for a compiled module. */
  readonly spawnerFor: (
    entryPath: string,
    options: PanelStartOptions,
  ) => HostChildSpawner | Promise<HostChildSpawner>;
  /** The addresses of the app's modules, by the names under which panels import them. */
  readonly modules?: Readonly<Record<string, string>>;
}

/** Runs the server modules of panels, each in a process of its own, so that a module harms only itself. */
export class PanelRuntimes {
  readonly #options: PanelRuntimesOptions;
  readonly #alive = new Set<PanelRuntime>();
  #isOver = false;

  constructor(options: PanelRuntimesOptions) {
    this.#options = options;
  }

  /** How many are alive. */
  get running(): number {
    return this.#alive.size;
  }

  /**
   * Resolves once the module has loaded, and rejects with its own words when it can't be. While a stop of this version is
   * held, nothing is started.
   */
  async start(
    identity: PanelServerIdentity,
    entryPath: string,
    services: PanelServerServices,
    { confined = false }: PanelStartOptions = {},
  ): Promise<PanelRuntime> {
    const { spawnerFor, modules = {}, ...options } = this.#options;
    const held = options.stops.holding(identity);
    if (held) throw PanelStoppedError.since(held);
    const spawner = await spawnerFor(entryPath, { confined });
    if (this.#isOver) throw PanelStoppedError.ended();
    const runtime = new PanelRuntime(identity, spawner.spawn(), services, {
      ...RUNTIME_SETTINGS,
      clock: SYSTEM_CLOCK,
      killPid: (pid) => process.kill(pid, 'SIGKILL'),
      ...options,
      onOver: (over) => this.#alive.delete(over),
    });
    this.#alive.add(runtime);
    await runtime.load(entryPath, { modules, confined });
    return runtime;
  }

  /** Ends all of them, as the app quits. */
  dispose(): void {
    this.#isOver = true;
    for (const runtime of this.#alive) runtime.dispose();
  }
}
