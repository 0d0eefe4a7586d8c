import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';
import v8 from 'node:v8';

/**
 * Node's permission model shuts a process off from files, programs, threads and the network, but not from what reaches
 * other processes of the same account: these could end the app, or open a port in it. The engine's flags are frozen, and
 * whoever sets one would end this process. To be called before any module that isn't the app's is loaded.
 */
export function giveUpSignals(): void {
  for (const name of ['kill', '_kill', '_debugProcess']) Reflect.deleteProperty(process, name);
  Reflect.deleteProperty(os, 'setPriority');
  Reflect.deleteProperty(v8, 'setFlagsFromString');
  // Otherwise an import brings them back.
  syncBuiltinESMExports();
}
