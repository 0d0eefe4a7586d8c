/*
 * Turns a request for a file, a folder or a place to save into a command for the desktop's own
 * dialog, and runs it. choosersFor only builds commands, one each for macOS and Windows and two
 * for other platforms; runChooser starts one and reads the path from its output. Titles and paths
 * travel as separate arguments or environment variables, so quotes and semicolons in them can't
 * change a script.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import type { OpenDialog, SaveDialog } from '../webview.ts';
import { readingAnyFileName } from './fileNames.ts';

/**
 * The code below tells the two apart by `kind`: a dialog without it is for saving.
 */
export type SystemDialog = (OpenDialog & { readonly kind: 'file' | 'folder' }) | SaveDialog;

export interface ChooserCommand {
  readonly program: string;
  /** What the person's folders hold goes in arguments of its own or in `env`, never into a script's text. */
  readonly args: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
}

const PATH_LIMIT = 64 * 1024;

/** The desktop's own choosers that can ask this, best first. */
export function choosersFor(dialog: SystemDialog, platform: NodeJS.Platform): readonly ChooserCommand[] {
  if (platform === 'darwin') return [macChooser(dialog)];
  if (platform === 'win32') return [windowsChooser(dialog)];
  return [zenity(dialog), kdialog(dialog)];
}

/**
 * The chosen path; null when the person chose nothing or `signal` took the dialog away, and `absent` when the program is
 * not there.
 */
export function runChooser(
  { program, args, env }: ChooserCommand,
  surroundings: NodeJS.ProcessEnv,
  signal?: AbortSignal,
): Promise<string | null | 'absent'> {
  return new Promise((resolve) => {
    // The command's own variables come last and win over the surroundings. Output beyond the limit
    // counts as an error, and so gives null.
    const options = { env: { ...readingAnyFileName(surroundings), ...env }, maxBuffer: PATH_LIMIT, signal };
    execFile(program, args, options, (error, output) => {
      // Only a program that can't be found is 'absent'. A failing exit code, an abort and empty
      // output all become null, and just one line break is cut off, as spaces can belong to the
      // name.
      if (error?.code === 'ENOENT') resolve('absent');
      else resolve(error ? null : output.replace(/\r?\n$/, '') || null);
    });
  });
}

function zenity(dialog: SystemDialog): ChooserCommand {
  const args = ['--file-selection', `--title=${dialog.title}`];
  if (!('kind' in dialog)) {
    args.push('--save', '--confirm-overwrite', `--filename=${dialog.name}`);
    if (dialog.filter)
      args.push(`--file-filter=${dialog.filter.name} | ${patterns(dialog.filter.extensions)}`);
    return { program: 'zenity', args };
  }
  if (dialog.kind === 'folder') args.push('--directory');
  // The slash at the end makes zenity open the folder itself: /home/kim/ shows what is in it,
  // where /home/kim would be an entry selected in /home.
  if (dialog.startAt) args.push(`--filename=${join(dialog.startAt, '/')}`);
  return { program: 'zenity', args };
}

function kdialog(dialog: SystemDialog): ChooserCommand {
  const title = ['--title', dialog.title];
  if (!('kind' in dialog)) {
    const filter = dialog.filter ? [`${dialog.filter.name} (${patterns(dialog.filter.extensions)})`] : [];
    return { program: 'kdialog', args: [...title, '--getsavefilename', dialog.name, ...filter] };
  }
  const way = dialog.kind === 'folder' ? '--getexistingdirectory' : '--getopenfilename';
  // kdialog takes the start by its position, so something must stand there: '.' is the working
  // folder.
  return { program: 'kdialog', args: [...title, way, dialog.startAt ?? '.'] };
}

function patterns(extensions: readonly string[]): string {
  // ['json', 'txt'] becomes "*.json *.txt".
  return extensions.map((extension) => `*.${extension}`).join(' ');
}

function macChooser(dialog: SystemDialog): ChooserCommand {
  const start = 'kind' in dialog ? dialog.startAt : dialog.name;
  // When opening, the script names item 2 only if there is a start, the same condition that
  // appends it to the arguments below. The two must agree, or the script would ask for an item
  // that isn't there.
  const ask = !('kind' in dialog)
    ? 'choose file name with prompt (item 1 of argv) default name (item 2 of argv)'
    : `choose ${dialog.kind} with prompt (item 1 of argv)${
        start ? ' default location (POSIX file (item 2 of argv))' : ''
      }`;
  // Each line goes in by its own -e; osascript hands what follows them to the run handler as argv,
  // the title first.
  const script = ['on run argv', `POSIX path of (${ask})`, 'end run'];
  return {
    program: '/usr/bin/osascript',
    args: [...script.flatMap((line) => ['-e', line]), dialog.title, ...(start ? [start] : [])],
  };
}

/**
 * The scripts are constant and read their values from $env:, which PowerShell doesn't parse as
 * code. $answer is a block that runs only after OK, when the choice is known.
 */
const WINDOWS_DIALOGS = {
  folder:
    '$d = New-Object System.Windows.Forms.FolderBrowserDialog; $d.Description = $env:AMBROVEX_DIALOG_TITLE; ' +
    '$d.SelectedPath = $env:AMBROVEX_DIALOG_START; $answer = { $d.SelectedPath }',
  file:
    '$d = New-Object System.Windows.Forms.OpenFileDialog; $d.Title = $env:AMBROVEX_DIALOG_TITLE; ' +
    '$d.InitialDirectory = $env:AMBROVEX_DIALOG_START; $answer = { $d.FileName }',
  save:
    '$d = New-Object System.Windows.Forms.SaveFileDialog; $d.Title = $env:AMBROVEX_DIALOG_TITLE; ' +
    '$d.FileName = $env:AMBROVEX_DIALOG_START; $d.Filter = $env:AMBROVEX_DIALOG_FILTER; $answer = { $d.FileName }',
} as const;

function windowsChooser(dialog: SystemDialog): ChooserCommand {
  const isSave = !('kind' in dialog);
  const filter = isSave ? dialog.filter : undefined;
  // The order counts: the assembly must be loaded before a dialog is made, and the encoding set
  // before the path is written, since execFile reads UTF-8.
  const script = [
    'Add-Type -AssemblyName System.Windows.Forms',
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    WINDOWS_DIALOGS[isSave ? 'save' : dialog.kind],
    "if ($d.ShowDialog() -eq 'OK') { & $answer }",
  ];
  // Windows Forms dialogs need the single-threaded apartment that -STA gives. The filter separates
  // patterns by semicolons: JSON with json and txt becomes "JSON|*.json;*.txt".
  return {
    program: 'powershell.exe',
    args: ['-NoProfile', '-NonInteractive', '-STA', '-Command', script.join('; ')],
    env: {
      AMBROVEX_DIALOG_TITLE: dialog.title,
      AMBROVEX_DIALOG_START: (isSave ? dialog.name : dialog.startAt) ?? '',
      AMBROVEX_DIALOG_FILTER: filter
        ? `${filter.name}|${patterns(filter.extensions).replaceAll(' ', ';')}`
        : '',
    },
  };
}
