import type { HostChildProcess } from '../../host.ts';
import type { PanelClock, RuntimeSettings } from './panelWatch.ts';

export interface EndOptions {
  readonly clock: PanelClock;
  readonly killWaitMs: RuntimeSettings['killWaitMs'];
  readonly killPid: (pid: number) => void;
}

/** Kills a process, a second time by its number where its end isn't seen, and tells whether it ever was. It may end later still. */
export function endSurely(
  child: HostChildProcess,
  { clock, killWaitMs, killPid }: EndOptions,
  tell: (outcome: 'confirmed' | 'unconfirmed') => void = () => {},
): void {
  let waits = 0;
  const endWait = clock.every(killWaitMs, () => {
    waits += 1;
    if (waits === 1 && child.pid !== undefined) killPid(child.pid);
    if (waits < 2) return;
    endWait();
    tell('unconfirmed');
  });
  child.onExit(() => {
    endWait();
    tell('confirmed');
  });
  child.kill();
}
