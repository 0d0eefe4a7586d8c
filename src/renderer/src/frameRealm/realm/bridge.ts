import type { FrameBridge } from '../frameBridge.ts';

/** The bridge that the document was given before any module ran. */
export function frameBridge(realm: object = globalThis): FrameBridge {
  const bridge: FrameBridge | undefined = Reflect.get(realm, 'amx');
  if (!bridge) throw new Error('the frame realm runs only inside a panel document, beside its bridge');
  return bridge;
}

/** Settles with the first view state that the window pushes. */
export function firstState(bridge: Pick<FrameBridge, 'on'>): Promise<unknown> {
  return new Promise((resolve) => {
    const end = bridge.on('state', (state) => {
      end();
      resolve(state);
    });
  });
}
