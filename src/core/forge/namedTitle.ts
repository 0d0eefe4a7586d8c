import { errorWords } from '../../shared/common/errorWords.ts';
import { type NamingRule, requireNamed } from '../git/naming.ts';
import { ForgeWriteError } from './failures.ts';

/** A change's title that follows the naming runbook; any other is refused before something is sent. */
export function requireNamedTitle(title: string, rule: NamingRule | null): string {
  try {
    return requireNamed(title, 'title', rule);
  } catch (error) {
    const words = errorWords(error);
    throw new ForgeWriteError('failed', 'refused', words, { cause: error });
  }
}
