import { delimiter } from 'node:path';
import { parseKnownFiles } from '@smithy/core/config';
import { withoutAwsEnvironment } from '../../../shared/common/environment.ts';
import { programIn } from '../../processes/findProgram.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';
import { runProgram } from '../../processes/runProgram.ts';

/** A person needs that long for a page of their organization. */
const SIGN_IN_LIMIT_MS = 10 * 60_000;

/** They say where the configuration lies, and not who signs. */
const AWS_PLACES = ['AWS_CONFIG_FILE', 'AWS_SHARED_CREDENTIALS_FILE', 'AWS_LOGIN_CACHE_DIRECTORY'] as const;

/** The person's AWS profiles by name, each with its settings. */
export type AwsProfiles = Readonly<Record<string, Readonly<Record<string, string | undefined>>>>;

export function readAwsProfiles(): Promise<AwsProfiles> {
  return parseKnownFiles({ ignoreCache: true });
}

/** The profile that a role is assumed from. */
export function bedrockSourceProfile(profiles: AwsProfiles, name: string): string | undefined {
  const { role_arn: role, source_profile: source } = profiles[name] ?? {};
  return role && source && source !== name ? source : undefined;
}

/** What tells the AWS sign-in that a profile stands on: two profiles of one sign-in have the same. */
export function bedrockProfileIdentity(
  profiles: AwsProfiles,
  name: string,
  seen: readonly string[] = [],
): string {
  const { aws_access_key_id: key, sso_session: session, sso_start_url: start } = profiles[name] ?? {};
  const source = bedrockSourceProfile(profiles, name);
  if (source && !seen.includes(source)) return bedrockProfileIdentity(profiles, source, [...seen, name]);
  if (key) return `profile ${name}`;
  if (session) return `session ${session}`;
  return start ? `start ${start}` : `profile ${name}`;
}

/** What the AWS program finds around it: none of the sign-ins that the app itself was started with. */
export function bedrockSignInEnv(env: ChildEnvironment): ChildEnvironment {
  const places = AWS_PLACES.flatMap((name) => (env[name] ? [[name, env[name]]] : []));
  return { ...withoutAwsEnvironment(env), ...Object.fromEntries(places) };
}

/**
 * Has the AWS program sign a profile in again, which opens the organization's page. Answers whether it did; a profile
 * that stands on no sign-in, or a computer without the program, can't.
 */
export async function signAwsProfileIn(
  name: string,
  around: {
    readonly env: ChildEnvironment;
    readonly program?: string | undefined;
    readonly signal: AbortSignal;
  },
): Promise<boolean> {
  const profiles = await readAwsProfiles();
  const base = baseOf(profiles, name);
  const { sso_session: session, sso_start_url: start, login_session: login } = profiles[base] ?? {};
  const command = session || start ? ['sso', 'login'] : login ? ['login'] : undefined;
  const program = around.program ?? programIn((around.env.PATH ?? '').split(delimiter), 'aws');
  if (command === undefined || program === undefined) return false;
  const { code } = await runProgram({
    program,
    args: [...command, '--profile', base],
    env: bedrockSignInEnv(around.env),
    limitMs: SIGN_IN_LIMIT_MS,
    signal: around.signal,
  });
  return code === 0;
}

function baseOf(profiles: AwsProfiles, name: string, seen: readonly string[] = []): string {
  const source = bedrockSourceProfile(profiles, name);
  return source && !seen.includes(source) ? baseOf(profiles, source, [...seen, name]) : name;
}
