import { registerHooks } from 'node:module';
import { pathToFileURL } from 'node:url';

const CONTRACTS = pathToFileURL('src/renderer/src/frameRealm/realm/contracts.ts').href;

/** Lets a test load a module of `src/panels` that uses what the app gives to panels: import this first, then it by `import()`. */
registerHooks({
  resolve: (name, context, next) =>
    name === '@ambrovex/contracts'
      ? { url: CONTRACTS, format: 'module-typescript', shortCircuit: true }
      : next(name, context),
});
