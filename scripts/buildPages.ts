// Brings the pages up to date; with --gallery, those of the design kit as well.

import { makePages } from './pages.ts';

await makePages(process.argv.includes('--gallery'));
