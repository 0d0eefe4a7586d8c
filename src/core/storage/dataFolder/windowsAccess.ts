/*
 * Reads and sets Windows access descriptors by running one PowerShell script. The request goes to
 * the script as JSON on standard input, and the answer comes back as JSON on standard output,
 * where a schema checks it. A path that fails carries its own error text in the answer, while a
 * failure of the whole run rejects the promise.
 */
import { z } from 'zod';
import { hostEnv } from '../../processes/hostEnv.ts';
import { outputOf } from '../../processes/runProgram.ts';
import type { AccessAnswer, AccessAsk } from './privacy.ts';

const ANSWER_WAIT_MS = 60_000;

const errorText = z.string().nullable();
const answerSchema: z.ZodType<AccessAnswer> = z.object({
  user: z.string(),
  set: z.array(z.object({ path: z.string(), error: errorText })),
  read: z.array(z.object({ path: z.string(), sddl: z.string().nullable(), error: errorText })),
});

/**
 * Sets run before reads, so a path in both lists is read back with its new descriptor. Each item
 * has its own `try`, so one failing path doesn't stop the rest. In this template literal, a
 * backtick or a dollar sign before a brace would be taken by TypeScript, not PowerShell.
 */
const SCRIPT = `
$ErrorActionPreference = 'Stop'
$utf8 = New-Object System.Text.UTF8Encoding $false
$reader = New-Object System.IO.StreamReader ([Console]::OpenStandardInput()), $utf8
$ask = $reader.ReadToEnd() | ConvertFrom-Json
function Told($failure) { $inner = $failure.Exception.GetBaseException(); "$($inner.GetType().Name): $($inner.Message)" }
$set = @(foreach ($item in $ask.set) {
  $told = $null
  try {
    $folder = Get-Item -LiteralPath $item.path -Force
    $access = $folder.GetAccessControl('Access')
    $access.SetSecurityDescriptorSddlForm($item.sddl, 'Access')
    $folder.SetAccessControl($access)
  } catch { $told = Told $_ }
  @{ path = $item.path; error = $told }
})
$read = @(foreach ($path in $ask.read) {
  $told = $null; $sddl = $null
  try { $sddl = (Get-Item -LiteralPath $path -Force).GetAccessControl('Access').Sddl } catch { $told = Told $_ }
  @{ path = $path; sddl = $sddl; error = $told }
})
$user = [System.Security.Principal.WindowsIdentity]::GetCurrent().User.Value
$answer = @{ user = $user; set = $set; read = $read } | ConvertTo-Json -Depth 4 -Compress
$bytes = $utf8.GetBytes($answer)
[Console]::OpenStandardOutput().Write($bytes, 0, $bytes.Length)
`;

/** Asks the system's shell; it fails when the shell can't run, ends with an error or answers something else. */
export async function askWindowsAccess(ask: AccessAsk, shell = 'powershell.exe'): Promise<AccessAnswer> {
  // `-EncodedCommand` takes base64 over UTF-16LE text, which also spares the script any
  // command-line quoting.
  const command = Buffer.from(SCRIPT, 'utf16le').toString('base64');
  const answer = await outputOf({
    program: shell,
    args: ['-NoProfile', '-NonInteractive', '-EncodedCommand', command],
    env: hostEnv(),
    input: JSON.stringify(ask),
    limitMs: ANSWER_WAIT_MS,
  });
  return answerSchema.parse(JSON.parse(answer));
}
