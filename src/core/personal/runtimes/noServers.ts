import type { PanelServerHost } from '../extensions/panelServers.ts';

/** Until the processes for them are there, no server module runs, and its panel says so. */
export const NO_SERVERS: PanelServerHost = {
  start: async () => {
    throw new Error("this version of Ambrovex doesn't run the server.ts of panels yet");
  },
  holding: () => null,
  release: () => false,
  log: () => {},
};
