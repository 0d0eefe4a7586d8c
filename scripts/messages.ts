/*
 * Refreshes the generated catalog, or with `--missing` prints the untranslated messages instead;
 * faults in the sources are printed without a stack trace and make the exit code 1.
 */
import { makeCatalog, SOURCES } from './messages/makeCatalog.ts';
import { missingTranslations } from './messages/missingTranslations.ts';
import { CatalogFaults, readMessages } from './messages/sources.ts';

try {
  if (process.argv.includes('--missing')) console.log(missingTranslations(readMessages(SOURCES)));
  else makeCatalog();
} catch (error) {
  if (!(error instanceof CatalogFaults)) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
