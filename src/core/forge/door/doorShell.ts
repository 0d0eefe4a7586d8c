import type { ChildEnvironment, TaskShell } from '../../processes/hostEnv.ts';
import { EXEMPT_SUFFIX, TASK_KEY_HEADER } from './gitDoor.ts';

/** A project on a code host. */
export interface DoorPlace {
  readonly host: string;
  /** As git asks for it by https. */
  readonly path: string;
  readonly addresses: readonly string[];
}

export interface DoorShell {
  readonly port: number;
  readonly key: string;
  /** The hosts that the app signs in to. */
  readonly hosts: readonly string[];
  /** What the task writes to, with the addresses under which each may stand in the copy's settings. */
  readonly projects: readonly DoorPlace[];
  /** A file of settings for git in the captain's own folder, and that folder's repository. */
  readonly captains?: { readonly settings: string; readonly repository: string } | undefined;
}

/**
 * What has a crewmate's git go through the door. It numbers on from the settings that every child of the app has: git reads
 * only one count, and the others keep the captain's own helpers from answering.
 */
export function shellThroughDoor(door: DoorShell, around: ChildEnvironment): TaskShell {
  const exempt = (around.no_proxy ?? around.NO_PROXY ?? '')
    .split(',')
    .map((name) => name.trim().replace(/^\./, ''));
  const settings = [
    ...door.hosts.flatMap((host) => {
      const name = host.replace(/:\d+$/, '');
      const isExempt = exempt.some((one) => one === '*' || (one !== '' && `.${name}`.endsWith(`.${one}`)));
      const place = `http://${name}${isExempt ? EXEMPT_SUFFIX : ''}/`;
      const own = door.projects.filter((project) => project.host === name);
      return [
        // The app's own sign-in answers no crewmate.
        [`credential.https://${host}.helper`, ''],
        [`credential.http://${host}.helper`, ''],
        [`url.${place}.insteadOf`, `https://${host}/`],
        // The longest address counts: so the captain's own rules, such as "always by ssh", lead no push past the door.
        ...own.flatMap(({ path, addresses }) =>
          addresses.flatMap((address) => [
            [`url.${place}${path}.insteadOf`, address],
            [`url.${place}${path}.pushInsteadOf`, address],
          ]),
        ),
        [`http.${place}.proxy`, `http://127.0.0.1:${door.port}`],
        [`http.${place}.extraHeader`, `${TASK_KEY_HEADER}: ${door.key}`],
      ];
    }),
    ...(door.captains
      ? [[`includeIf.gitdir:${literally(door.captains.repository)}.path`, door.captains.settings]]
      : []),
  ];
  const before = Number(around.GIT_CONFIG_COUNT ?? 0);
  return {
    path: [],
    env: {
      ...Object.fromEntries(
        settings.flatMap(([name = '', value = ''], index) => [
          [`GIT_CONFIG_KEY_${before + index}`, name],
          [`GIT_CONFIG_VALUE_${before + index}`, value],
        ]),
      ),
      GIT_CONFIG_COUNT: String(before + settings.length),
      GIT_ASKPASS: '',
      // The host's own program is signed in as the captain, and can merge.
      GH_TOKEN: 'none',
      GH_ENTERPRISE_TOKEN: 'none',
    },
  };
}

/** Git reads the folder as a pattern. */
function literally(path: string): string {
  return path.replace(/[*?[\\]/g, '\\$&');
}
