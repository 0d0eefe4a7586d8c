// Waits for the setup of Git on Windows.

import { execFile } from 'node:child_process';
import { win32 } from 'node:path';
import { z } from 'zod';

/** What Windows says of an installer's signature. */
export interface InstallerSignature {
  readonly status: string;
  /** Whom the signer's certificate names. */
  readonly subject: string;
}

const answerSchema = z.object({
  status: z
    .string()
    .nullish()
    .transform((status) => status ?? ''),
  subject: z
    .string()
    .nullish()
    .transform((subject) => subject ?? ''),
});

const SCRIPT =
  '$signature = Get-AuthenticodeSignature -LiteralPath $env:AMBROVEX_GIT_SETUP; ' +
  '@{ status = "$($signature.Status)"; subject = $signature.SignerCertificate.Subject } | ConvertTo-Json -Compress';

/**
 * Reads who signed the installer of Git for Windows; nothing when that can't be told. The installer's path travels as a
 * variable, so nothing in it is ever read as a command.
 */
export function readInstallerSignature(
  installer: string,
  env: Readonly<Record<string, string | undefined>>,
  powerShell = powerShellOf(env),
): Promise<InstallerSignature | undefined> {
  const options = { env: { ...env, AMBROVEX_GIT_SETUP: installer }, windowsHide: true };
  return new Promise((resolve) => {
    execFile(powerShell, ['-NoProfile', '-NonInteractive', '-Command', SCRIPT], options, (_error, output) => {
      try {
        resolve(answerSchema.parse(JSON.parse(output)));
      } catch {
        resolve(undefined);
      }
    });
  });
}

/** The system's own shell, never one that a search path finds first. */
function powerShellOf(env: Readonly<Record<string, string | undefined>>): string {
  const root = env.SystemRoot ?? 'C:\\Windows';
  return win32.join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
}
