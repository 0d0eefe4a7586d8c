// Prints how long a start takes to find that no reset and no move is due, with what it loads for that alone.

import { existsSync } from 'node:fs';
import { keepCompiledCode } from '../../../src/main/keepCompiledCode.mjs';

keepCompiledCode();
const { dataFolderOf, thisProgram } = await import('../../../src/main/program.ts');
await import('../../../src/main/launch/folderLock.ts');
await import('../../../src/main/launch/judgeDataFolder.ts');
await import('../../../src/main/webview/chromium/launchBrowser.ts');
const program = { ...thisProgram(), args: [] };

const start = performance.now();
const { resetMarkPath } = await import('../../../src/core/reset/resetMarkPath.ts');
const { dueHandOver } = await import('../../../src/main/handOver/dueHandOver.ts');
existsSync(resetMarkPath(dataFolderOf(program).dir));
dueHandOver(program);
console.log(performance.now() - start);
