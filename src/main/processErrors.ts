/** Whatever hears of the errors that nothing caught: the process itself. */
export interface MainProcessErrorTarget {
  on(event: 'uncaughtException' | 'unhandledRejection', listener: (error: unknown) => void): unknown;
}

export type MainProcessErrorLogger = (message: string, error: unknown) => void;

/** Errors that nothing caught are logged, and the program goes on: one service's fault must not stop the others. */
export function installMainProcessErrorHandlers(
  target: MainProcessErrorTarget = process,
  log: MainProcessErrorLogger = (message, error) => console.error(`[ambrovex] ${message}:`, error),
): void {
  target.on('uncaughtException', (error) => log('uncaught main-process exception', error));
  target.on('unhandledRejection', (reason) => log('unhandled main-process rejection', reason));
}
