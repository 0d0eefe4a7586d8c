import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Core } from '../../src/core/index.ts';
import type { DeviceView } from '../../src/shared/records/device.ts';

const PROGRAM = join(import.meta.dirname, '../../src/main/start.mjs');

export interface WorkRun {
  readonly child: ChildProcess;
  /** The exit code, and all that it said. */
  readonly ended: Promise<readonly [code: number | null, said: string]>;
}

/** Another computer: the real program on a work folder of its own, in processes of their own. */
export class WorkComputer {
  readonly dir: string;
  readonly #env: NodeJS.ProcessEnv;
  readonly #running = new Set<ChildProcess>();

  constructor(t: Pick<TestContext, 'after'>, folder: string) {
    this.dir = join(folder, 'work');
    this.#env = { ...process.env, AMBROVEX_HELPER_DATA_DIR: this.dir, HOME: folder };
    t.after(() => {
      for (const child of this.#running) child.kill('SIGKILL');
    });
  }

  work(...words: readonly string[]): WorkRun {
    const stdio = ['ignore', 'pipe', 'inherit'] as const;
    const child = spawn(process.execPath, [PROGRAM, 'work', ...words], { env: this.#env, stdio: [...stdio] });
    this.#running.add(child);
    const said: string[] = [];
    child.stdout?.on('data', (data) => said.push(String(data)));
    const ended = once(child, 'close').then(([code]) => {
      this.#running.delete(child);
      return [code, said.join('')] as const;
    });
    return { child, ended };
  }

  /** Has it run the work of a home that others can reach. */
  async join({ services, dispatch }: Core): Promise<{ readonly device: DeviceView; readonly run: WorkRun }> {
    await dispatch('amx:devices:invite', [{ kind: 'mac' }]);
    // Both are the same user of one computer here, which a home refuses.
    const { link } = services.devicePairing.invite({ kind: 'mac' }, { locality: 'elsewhere' });
    const [code, said] = await this.work('join', '--agreed', link).ended;
    const [device] = services.devices.list();
    if (code !== 0 || device === undefined) throw new Error(`It didn't join: ${said}`);
    return { device, run: this.work('run') };
  }
}
