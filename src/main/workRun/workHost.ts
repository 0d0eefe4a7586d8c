import type { HostCapabilities } from '../../core/host.ts';
import { linuxHost } from '../host/linuxHost.ts';
import type { Program } from '../program.ts';

/** What crewmates of another home have here: this program's own host over the work folder, without what reaches a home's services. */
export function workHost({ version, packaged, flavor }: Program, dir: string): HostCapabilities {
  const { taskChannel: _channel, ...host } = linuxHost({ version, packaged, flavor, userDataDir: dir });
  return host;
}
