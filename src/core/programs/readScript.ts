import { Script } from 'node:vm';
import { errorWords } from '../../shared/common/errorWords.ts';
import { scriptFunction } from './child/scriptRealm.ts';

/**
 * Why a text is no script of a program; nothing where it is one. It is read as the body of a function, so it can't end that
 * function and go on outside. Loading code is refused here: what a load answers would not be the script's own.
 */
export async function scriptRefusal(script: string): Promise<string | undefined> {
  // Needed by the few who start a program.
  const [{ parse }, { nodesUnder, lineOf }] = await Promise.all([
    import('@babel/parser'),
    import('../personal/lint/sourceNodes.ts'),
  ]);
  try {
    const { program } = parse(script, {
      sourceType: 'script',
      allowReturnOutsideFunction: true,
      allowAwaitOutsideFunction: true,
      createImportExpressions: true,
      strictMode: true,
    });
    const load = nodesUnder(program).find(({ type }) => type === 'ImportExpression');
    if (load) return `line ${lineOf(load)}: import() is not available in a program.`;
    // Only read, not run: the engine refuses more than the parser does, such as a broken pattern.
    new Script(`'use strict'; ${scriptFunction(script)}`);
    return undefined;
  } catch (error) {
    return errorWords(error);
  }
}
