// The Debian package: the source tree as it is, with its built pages, the packages that it runs on and its own Node.js.
// Bundling the program would save nothing: children, workers and pages are found by their own address.

import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { INSTALLED, LAUNCHER } from '../../src/main/installed/places.ts';
import { signedEnd } from '../../src/main/installed/signedPackage.ts';
import { makePages, PAGES } from '../pages.ts';
import { debianVersion } from './debianVersion.ts';

const ROOT = join(import.meta.dirname, '../..');
const RESOURCES = join(ROOT, 'resources/package');
const ARCHITECTURES: Readonly<Record<string, string>> = { x64: 'amd64', arm64: 'arm64' };
const NODE = `node_modules/node-linux-${process.arch}`;

/** What tells a build from a clone: the manifest's own fields, written by this alone. */
export interface BuildManifest {
  readonly version: string;
  /** The commit that it is made of, where it holds nothing else. */
  readonly commit?: string;
  /** Where this build reads its updates, and the key that they are signed by. */
  readonly releases?: Readonly<Record<string, string>>;
  readonly [field: string]: unknown;
}

export function debPackageName(version: string, chip: string): string {
  return `ambrovex_${debianVersion(version)}_${ARCHITECTURES[chip] ?? chip}.deb`;
}

/** Builds the package for this computer's architecture into `folder`, and answers its path. */
export async function buildDebPackage(
  folder: string,
  manifest: BuildManifest,
  signingKey: string,
): Promise<string> {
  await makePages();
  const stage = mkdtempSync(join(tmpdir(), 'ambrovex-package-'));
  try {
    putProgram(join(stage, INSTALLED), manifest);
    putSystemFiles(stage);
    putControl(stage, manifest.version);
    execFileSync('chmod', ['-R', 'u=rwX,go=rX', stage]);
    const file = join(folder, debPackageName(manifest.version, process.arch));
    // The usual compression takes minutes for a fifth less.
    const words = ['--root-owner-group', '-Zzstd', '-z3', '--build', stage, file];
    execFileSync('dpkg-deb', words, { stdio: ['ignore', 'ignore', 'inherit'] });
    appendFileSync(file, signedEnd(readFileSync(file), signingKey));
    return file;
  } finally {
    rmSync(stage, { recursive: true, force: true });
  }
}

function putProgram(program: string, manifest: BuildManifest): void {
  mkdirSync(program, { recursive: true });
  const tracked = execFileSync('git', ['ls-files', '-z', '--cached', '--others', '--exclude-standard'], {
    cwd: ROOT,
    encoding: 'utf8',
  });
  const made = [
    'src/shared/i18n/generated',
    ...['axi', 'lib', 'lib.json', 'preload.js', 'window'].map((name) => `out/pages/${name}`),
  ];
  const sources = tracked.split('\0').filter((path) => path !== '' && existsSync(join(ROOT, path)));
  copy([...sources, ...made, ...neededPackages()], program);
  const own = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8'));
  writeFileSync(
    join(program, 'package.json'),
    `${JSON.stringify({ ...own, flavor: 'release', ...manifest }, undefined, 2)}\n`,
  );
  writeFileSync(join(program, 'build'), `${manifest.version} ${new Date().toISOString()}\n`);
  symlinkSync(`${NODE}/bin/node`, join(program, 'program'));
  cpSync(join(RESOURCES, 'install-update'), join(program, 'install-update'));
  chmodSync(join(program, 'install-update'), 0o755);
}

/** Everything that the lock file doesn't keep for those who work on the app; of Node.js the program alone. */
function neededPackages(): readonly string[] {
  const { packages }: { readonly packages: Readonly<Record<string, { readonly dev?: boolean }>> } =
    JSON.parse(readFileSync(join(ROOT, 'package-lock.json'), 'utf8'));
  const paths = Object.keys(packages).filter((path) => path !== '' && existsSync(join(ROOT, path)));
  const kept = paths.filter((path) => !packages[path]?.dev && !path.startsWith('node_modules/node-linux-'));
  // A package that others hold within its folder comes with that.
  const outer = kept.filter((path) => !kept.some((other) => path.startsWith(`${other}/`)));
  return [...outer, `${NODE}/bin/node`, `${NODE}/package.json`, `${NODE}/LICENSE`];
}

function copy(paths: readonly string[], target: string): void {
  const list = paths.join('\0');
  const archive = ['tar', '--create', `--directory=${ROOT}`, '--null', '--files-from=-'];
  execFileSync('sh', ['-c', '"$@" | tar --extract --directory="$TARGET"', 'sh', ...archive], {
    input: list,
    env: { ...process.env, TARGET: target },
    stdio: ['pipe', 'inherit', 'inherit'],
  });
}

function putSystemFiles(stage: string): void {
  const put = (source: string, target: string) => {
    mkdirSync(dirname(join(stage, target)), { recursive: true });
    cpSync(source, join(stage, target));
  };
  put(join(RESOURCES, 'ambrovex'), LAUNCHER);
  chmodSync(join(stage, LAUNCHER), 0o755);
  put(join(RESOURCES, 'ambrovex.desktop'), 'usr/share/applications/ambrovex.desktop');
  put(join(PAGES, 'window/icon.svg'), 'usr/share/icons/hicolor/scalable/apps/ambrovex.svg');
  const policies = 'usr/share/polkit-1/actions';
  for (const name of ['secrets.approve', 'install']) {
    put(
      join(ROOT, `resources/polkit/app.ambrovex.${name}.policy`),
      `${policies}/app.ambrovex.${name}.policy`,
    );
  }
}

function putControl(stage: string, version: string): void {
  const folder = join(stage, 'DEBIAN');
  mkdirSync(folder);
  const [kilobytes = ''] = execFileSync('du', ['-sk', stage], { encoding: 'utf8' }).split('\t');
  const control = readFileSync(join(RESOURCES, 'control'), 'utf8')
    .replace('VERSION', debianVersion(version))
    .replace('ARCHITECTURE', ARCHITECTURES[process.arch] ?? process.arch)
    .replace('KILOBYTES', kilobytes);
  writeFileSync(join(folder, 'control'), control);
  for (const script of ['preinst', 'postinst', 'prerm']) {
    cpSync(join(RESOURCES, script), join(folder, script));
    chmodSync(join(folder, script), 0o755);
  }
}
