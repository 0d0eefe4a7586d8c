/*
 * Answers the `amx:plugins:*` requests by passing each on to one of the given services. Reads and
 * writes of a panel's data go to the store that `storeOf` derives from the request, while drafts
 * and mounts also depend on who is asking. A direct fetch is refused without touching a service.
 */
import { askedFromAView, currentViewer } from '../actor.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { ShellPreferencesService } from '../preferences/shellPreferences.ts';
import type { PanelMountsHolder } from './building/panelMountsHolder.ts';
import type { PersonalExtensions } from './extensions/personalExtensions.ts';
import type { PersonalStore } from './personalStore.ts';
import { storeOf } from './storeSlices.ts';

/**
 * Each service is narrowed to the members used below, so a small object can stand in for it.
 */
export interface PersonalServices {
  readonly personalStore: Pick<PersonalStore, 'get' | 'set' | 'delete'>;
  readonly panelMounts: Pick<PanelMountsHolder, 'note'>;
  readonly preferences: Pick<ShellPreferencesService, 'clearPanel'>;
  readonly personalExtensions: Pick<
    PersonalExtensions,
    'snapshot' | 'pageFiles' | 'invoke' | 'remove' | 'retry'
  >;
}

export function personalHandlers(services: PersonalServices) {
  const { personalStore, panelMounts, preferences, personalExtensions } = services;
  return handlers({
    'amx:plugins:db': (request) => {
      const panel = storeOf(request);
      if (request.op === 'set') personalStore.set(panel, request.key, request.value);
      else if (request.op === 'delete') personalStore.delete(panel, request.key);
      // Only undefined counts as nothing found, so a stored null, 0 or false still comes back as
      // `{ value }`. A set or delete answers `{}`.
      const value = request.op === 'get' ? personalStore.get(panel, request.key) : undefined;
      return value === undefined ? {} : { value };
    },
    'amx:plugins:fetch': () => ({
      ok: false,
      error: {
        code: 'capability_not_granted',
        message: 'a panel reaches outside services through integrations',
      },
    }),
    'amx:plugins:files': (request) =>
      request.draft && askedFromAView() ? null : personalExtensions.pageFiles(request),
    'amx:plugins:invoke': ({ action, input, ...slice }) => personalExtensions.invoke(slice, action, input),
    'amx:plugins:list': () => personalExtensions.snapshot,
    'amx:plugins:remove': async (id) => {
      // The preferences are cleared only after the removal has settled: if it rejects, they stay
      // as they were.
      const removal = await personalExtensions.remove(id);
      preferences.clearPanel(id);
      return removal;
    },
    'amx:plugins:retry': async (id) => ({ retried: await personalExtensions.retry(id) }),
    'amx:plugins:mounts': (mounts) => {
      panelMounts.note(currentViewer(), mounts);
      return { ok: true } as const;
    },
  });
}
