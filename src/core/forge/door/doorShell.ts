import type { ChildEnvironment, TaskShell } from '../../processes/hostEnv.ts';
import { EXEMPT_SUFFIX, TASK_KEY_HEADER } from './gitDoor.ts';

export interface DoorShell {
  readonly port: number;
  readonly key: string;
  /** The hosts that the app signs in to. */
  readonly hosts: readonly string[];
  /** The addresses under which the project may stand in the copy's settings, and its address on the web. */
  readonly project?: { readonly ssh: readonly string[]; readonly web: string } | undefined;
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
      const ssh = door.project?.web.startsWith(`https://${host}/`) ? door.project : undefined;
      return [
        [`url.${place}.insteadOf`, `https://${host}/`],
        ...(ssh?.ssh ?? []).map((address) => [
          `url.${place}${ssh?.web.slice(`https://${host}/`.length)}.insteadOf`,
          address,
        ]),
        [`http.${place}.proxy`, `http://127.0.0.1:${door.port}`],
        [`http.${place}.extraHeader`, `${TASK_KEY_HEADER}: ${door.key}`],
      ];
    }),
    ...(door.captains ? [[`includeIf.gitdir:${door.captains.repository}.path`, door.captains.settings]] : []),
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
