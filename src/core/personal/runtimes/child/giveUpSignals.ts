import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';

/**
 * Node's permission model shuts a process off from files, programs, threads and the network, but not from what reaches
 * other processes of the same account: these could end the app, or open a port in it. To be called before any module
 * that isn't the app's is loaded.
 */
export function giveUpSignals(): void {
  for (const name of ['kill', '_kill', '_debugProcess']) Reflect.deleteProperty(process, name);
  Reflect.deleteProperty(os, 'setPriority');
  // Otherwise an import brings them back.
  syncBuiltinESMExports();
}
