import type { OfferedModel } from '../accounts/accountReader.ts';
import { accessFlagSettings } from '../claude/access/accessSettings.ts';
import { directEnvironment } from '../claude/client/environment.ts';
import { primeClaudeExecutable } from '../claude/client/find.ts';
import {
  type ClaudeModelRow,
  claudeCatalogIsBuiltInPicker,
  claudeCatalogIsOutdated,
  claudeServedModels,
  readClaudeModelCatalog,
} from '../claude/client/modelCatalog.ts';
import { readClaudeClientVersion } from '../claude/client/run.ts';
import { CLAUDE_CLIENT_MISSING_TEXT } from '../claude/client/words.ts';
import { CLAUDE_MODELS, type ClaudeModel, claudeModelRef } from '../claude/models.ts';
import { tryExclusiveStoreTask } from '../claude/storeLease.ts';
import type { CatalogReader } from './servedModels.ts';

/** The Claude models that the app knows, for an account whose client gave no list. */
export const SHIPPED_CLAUDE_MODELS: readonly OfferedModel[] = CLAUDE_MODELS.map(offered);

/** The list that the person's client gives of the models which its login may use. */
export function claudeList(configDir: string): CatalogReader {
  return async () => {
    const env = directEnvironment(configDir);
    const executable = await primeClaudeExecutable(env);
    if (executable === undefined) throw new Error(CLAUDE_CLIENT_MISSING_TEXT());
    const version = await readClaudeClientVersion(executable);
    const access = accessFlagSettings(configDir);
    const read = await tryExclusiveStoreTask(configDir, ({ signal }) =>
      readClaudeModelCatalog({ executable, env, access, signal }),
    );
    if (!read.ran) return undefined;
    checkCatalog(read.result);
    const served = claudeServedModels(read.result).map(offered);
    // A client that is too old to name the newest models takes none of them away.
    return claudeCatalogIsOutdated(read.result, version) ? withShipped(served) : served;
  };
}

/** The names that every client offers say nothing of the account. */
function checkCatalog(rows: readonly ClaudeModelRow[]): void {
  if (claudeCatalogIsBuiltInPicker(rows)) throw new Error('The client gave no list of its own.');
}

function withShipped(served: readonly OfferedModel[]): readonly OfferedModel[] {
  const known = new Set(SHIPPED_CLAUDE_MODELS.map(({ id }) => id));
  return [...SHIPPED_CLAUDE_MODELS, ...served.filter(({ id }) => !known.has(id))];
}

function offered({ id, name }: ClaudeModel): OfferedModel {
  return { ...claudeModelRef(id), name, readsPictures: true };
}
