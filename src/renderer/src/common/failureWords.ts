import { requestFailed } from '../../../shared/i18n/messages.ts';

/**
 * What a failure tells the person. The program refuses a request with a plain error that holds a sentence; any other
 * error is a fault of the page, whose words are for developers: `otherwise` stands in for them.
 */
export function failureWords(error: unknown, otherwise: string = requestFailed()): string {
  return error instanceof Error && error.name === 'Error' && error.message !== '' ? error.message : otherwise;
}
