import { readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { settingFrom } from '../../shared/common/environment.ts';
import { asDeviceName } from './claimLink.ts';

/** This computer's own name, as other computers show it. A run from source may be given one, to tell two apart. */
export function ownComputerName(
  packaged: boolean,
  env: Readonly<Record<string, string | undefined>> = process.env,
): string {
  const given = packaged ? undefined : settingFrom(env, 'DEVICE_NAME');
  const names = [given, prettyName(), hostname().split('.')[0]];
  return names.map((name) => asDeviceName(name ?? '')).find((name) => name !== undefined) ?? 'Ambrovex';
}

/** What the person called it, on a Linux that keeps that. */
function prettyName(): string | undefined {
  try {
    return /^PRETTY_HOSTNAME="?([^"\n]+)"?$/m.exec(readFileSync('/etc/machine-info', 'utf8'))?.[1];
  } catch {
    return undefined;
  }
}

/** The names by which this computer's own network knows it. */
export async function ownNetworkNames(): Promise<readonly string[]> {
  const [name = ''] = hostname().split('.');
  return [hostname(), name, `${name}.local`];
}
