/** What a turn fails with when one of its bounds stopped it. Owners read these sentences back. */

export function requestTimeoutErrorMessage(boundMs: number): string {
  return `Request timed out after ${boundMs / 1_000} seconds`;
}

export function turnTimeoutErrorMessage(boundMs: number): string {
  return `Turn timed out after ${boundMs / 60_000} minutes`;
}

export function modelTurnsErrorMessage(requests: number): string {
  return `Turn stopped after ${requests} model requests`;
}

export function outputCapErrorMessage(tokens: number): string {
  return `Answer kept running past the ${tokens}-token limit`;
}

export function answerSizeErrorMessage(characters: number): string {
  return `Answer kept running past the ${characters}-character limit`;
}
