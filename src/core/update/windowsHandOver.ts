// Waits for the app on Windows.

import {
  updateHandOverChannelLost,
  updateHandOverNoCopy,
  updateHandOverNoWindow,
} from '../../shared/i18n/messages.ts';

export interface HandOver {
  /** The app that still runs. */
  readonly pid: number;
  readonly installer: string;
  readonly executable: string;
  /** The folder that the app was opened on, where one was named. */
  readonly dataDir?: string | undefined;
  /** Gone again once the new version's window is open. */
  readonly resultFile: string;
  readonly result: { readonly from: string; readonly to: string };
  /** The channel marker, and its whole text before this update. */
  readonly marker: { readonly file: string; readonly earlier: string | null };
  /** Where the person gets the app by hand. */
  readonly page: string;
}

const WINDOW_WAIT_S = 90;

/**
 * What a PowerShell of its own does once the app has ended: it installs silently, starts the app again, and tells the
 * person when that came to nothing. It never ends any other copy.
 */
export function windowsHandOverScript(handOver: HandOver): string {
  const { pid, installer, executable, dataDir, resultFile, result, marker, page } = handOver;
  const start =
    dataDir === undefined ? '' : ` -ArgumentList ${quoted(programWord(`--user-data-dir=${dataDir}`))}`;
  const putBack =
    marker.earlier === null
      ? `Remove-Item -Force -LiteralPath ${quoted(marker.file)} -ErrorAction SilentlyContinue`
      : `[IO.File]::WriteAllText(${quoted(marker.file)}, ${quoted(marker.earlier)})`;
  return `
function Tell($words) {
  Add-Type -AssemblyName System.Windows.Forms
  [void][System.Windows.Forms.MessageBox]::Show($words, 'Ambrovex')
  Start-Process ${quoted(page)}
}
$result = ${quoted(resultFile)}
try { [IO.File]::WriteAllText($result, ${quoted(JSON.stringify(result))}) } catch {}
Wait-Process -Id ${pid} -ErrorAction SilentlyContinue
$code = 1
try { $code = (Start-Process -FilePath ${quoted(installer)} -ArgumentList '--updated', '/S' -Wait -PassThru).ExitCode } catch {}
if ($code -ne 0) { try { ${putBack} } catch { Tell ${quoted(updateHandOverChannelLost())} } }
if (-not (Test-Path (Join-Path (Split-Path -LiteralPath ${quoted(executable)}) 'resources\\*'))) {
  Tell ${quoted(updateHandOverNoCopy({ page }))}
  exit 0
}
try { $app = Start-Process -FilePath ${quoted(executable)}${start} -PassThru } catch {}
$until = (Get-Date).AddSeconds(${WINDOW_WAIT_S})
$shown = $false
while ($app -and -not $shown -and (Get-Date) -lt $until) {
  Start-Sleep -Milliseconds 500
  $app.Refresh()
  $shown = -not $app.HasExited -and $app.MainWindowHandle -ne 0
}
if ($shown) { Remove-Item -Force -LiteralPath $result -ErrorAction SilentlyContinue } else { Tell ${quoted(updateHandOverNoWindow())} }
exit 0
`;
}

/** The variable that carries the script to the PowerShell that runs it. */
export const HAND_OVER_VARIABLE = 'AMBROVEX_UPDATE_HAND_OVER';

export function handOverText(script: string): string {
  return Buffer.from(script, 'utf16le').toString('base64');
}

/** The folder that a command line opens the app on, read as the browser engine reads its switches on Windows. */
export function openedOnSwitch(words: readonly string[]): string | undefined {
  const end = words.indexOf('--');
  const switches = end === -1 ? words : words.slice(0, end);
  const found = switches.map((word) => /^(?:--|-|\/)user-data-dir=(.+)$/i.exec(word)?.[1]);
  return found.findLast((folder) => folder !== undefined);
}

/** PowerShell takes the typographic quotes for plain ones, and reads two of either as one that is meant. */
function quoted(text: string): string {
  return `'${text.replace(/['\u2018\u2019\u201a\u201b]/g, '$&$&')}'`;
}

/** One word of a program's command line, as Windows takes that apart. */
function programWord(word: string): string {
  return `"${word.replace(/(\\*)("|$)/g, (_, slashes: string, end: string) => `${slashes}${slashes}${end && '\\"'}`)}"`;
}
