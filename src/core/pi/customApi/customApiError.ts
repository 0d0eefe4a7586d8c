import { type CustomApiFailureCategory, customApiFailureWords } from '../../../shared/customApiFailure.ts';
import { SOURCE_LANGUAGE } from '../../../shared/i18n/catalogLanguages.ts';
import { inLanguage } from '../../../shared/i18n/currentLanguage.ts';

/**
 * Every failure of a connection to the captain's own server. Its text is the category's fixed English, by which the
 * runtime knows a conversation that is too long; it has no cause, since that could quote the server or a key.
 */
export class CustomApiError extends Error {
  override readonly name: string = 'CustomApiError';
  readonly category: CustomApiFailureCategory;

  constructor(category: CustomApiFailureCategory) {
    super(inLanguage(SOURCE_LANGUAGE, () => customApiFailureWords(category)));
    this.category = category;
  }
}

/** The program that hands out tokens gave none that could be sent, or none that the server took. */
export class CustomApiTokenError extends CustomApiError {
  override readonly name = 'CustomApiTokenError';

  constructor() {
    super('token');
  }
}
