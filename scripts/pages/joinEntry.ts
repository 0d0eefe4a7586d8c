import { basename } from 'node:path';
import type { BuildOptions, BuildResult, OutputFile, Plugin } from 'esbuild';

type Build = (options: BuildOptions) => Promise<BuildResult>;

/**
 * Joins what a page needs at once into its one script. Splitting cuts it into a dozen pieces, each of which costs a
 * request before the first frame. What is loaded later takes what it shares with the page from that script.
 */
export async function joinEntry(
  entry: string,
  { outputFiles = [], metafile }: BuildResult,
  build: Build,
  options: BuildOptions,
): Promise<readonly OutputFile[]> {
  const texts = new Map(outputFiles.map(({ path, text }) => [basename(path), text]));
  const scripts = [...texts.keys()].filter((name) => name.endsWith('.js'));
  const made = new Map(
    Object.entries(metafile?.outputs ?? {}).map(([path, output]) => [basename(path), output]),
  );
  const pieces = new Set([entry]);
  for (const piece of pieces) {
    for (const { path, kind } of made.get(piece)?.imports ?? []) {
      if (kind === 'import-statement') pieces.add(basename(path));
    }
  }
  /** What a piece exports, under names that no other piece has. */
  const lent = (piece: string) =>
    (made.get(piece)?.exports ?? []).map(
      (name) => [name, `from${[...pieces].indexOf(piece)}_${name}`] as const,
    );
  const lending = [...pieces].map(
    (piece) => `export { ${lent(piece).map(([name, as]) => `${name} as ${as}`)} } from './${piece}';`,
  );
  const borrowing = (piece: string) =>
    lent(piece).map(([name, as]) => `export { ${as} as ${name} } from './${entry}';`);

  const link: Plugin = {
    name: 'join-entry',
    setup({ onResolve, onLoad }) {
      onResolve({ filter: /./ }, ({ path, namespace, kind }) => {
        const name = basename(path);
        if (kind === 'entry-point') return { path: name, namespace: name === entry ? 'joined' : 'late' };
        if (!pieces.has(name) || namespace === 'borrowed')
          return { path, external: true, sideEffects: false };
        return { path: name, namespace: namespace === 'late' ? 'borrowed' : 'piece' };
      });
      onLoad({ filter: /./, namespace: 'joined' }, () => ({ contents: lending.join('\n') }));
      onLoad({ filter: /./, namespace: 'borrowed' }, ({ path }) => ({
        contents: borrowing(path).join('\n'),
      }));
      onLoad({ filter: /./ }, ({ path }) => ({
        contents: withMap(texts.get(path), texts.get(`${path}.map`)),
      }));
    },
  };
  const late = scripts.filter((name) => !pieces.has(name));
  const joined = await build({
    ...options,
    entryPoints: [entry, ...late],
    entryNames: '[name]',
    sourcemap: 'external',
    sourcesContent: false,
    plugins: [link],
  });
  // The page's own sheet holds the styles of its late parts too.
  const sheet = outputFiles.filter(({ path }) => basename(path) === entry.replace('.js', '.css'));
  return [...(joined.outputFiles ?? []), ...sheet];
}

/** The bundler follows a map that a script brings along. */
function withMap(script = '', map = ''): string {
  return `${script}\n//# sourceMappingURL=data:application/json;base64,${Buffer.from(map).toString('base64')}`;
}
