/*
 * Builds the table of functions that answer the windows' requests about task browsers, the private
 * sites list and pages on cards. Most of them pass their arguments on to one service and turn its
 * result into an outcome: OK, or a refusal with a text to show. Where the host can open no pages
 * the browser services are absent as a whole, and requests that need them answer with one shared
 * refusal. The private sites list doesn't depend on them and works either way.
 */
import type { Card } from '../../shared/cards/card.ts';
import type { TaskBrowserOutcome } from '../../shared/channels/browser.ts';
import {
  taskBrowserNoneHere,
  taskBrowserNoPageOnCard,
  taskBrowserNotRunning,
  taskBrowserPageGone,
  taskBrowserPointTheirs,
  taskBrowserProjectGone,
  taskBrowserSignInGone,
  taskBrowserSiteAddress,
  taskBrowserSiteParts,
} from '../../shared/i18n/messages.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { currentViewer } from '../actor.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { CaptainHands } from './captain/captainHands.ts';
import type { CaptainOpens } from './captain/captainOpens.ts';
import type { KeptProfile } from './captain/keptProfile.ts';
import type { PageFeed } from './captain/pageFeed.ts';
import { pictureToMark } from './captain/pictureToMark.ts';
import { hasProjectPage } from './captain/projectFolder.ts';
import type { WebSignIns } from './captain/webSignIns.ts';
import { isWithCaptain } from './openBrowser.ts';
import type { PrivateSites } from './privateSites.ts';
import { eyesFor } from './reading/crewEyes.ts';
import type { TaskBrowsers } from './taskBrowsers.ts';

interface BrowserServices {
  /**
   * Required even without task browsers, so the list can still be read and changed there.
   */
  readonly privateSites: PrivateSites;
  /** Absent where the host can open no pages. */
  readonly taskBrowsers:
    | {
        readonly browsers: Pick<TaskBrowsers, 'current' | 'resize' | 'stopByCaptain'>;
        readonly hands: CaptainHands;
        readonly opens: CaptainOpens;
        readonly feed: PageFeed;
        readonly signIns: WebSignIns;
        readonly profile: KeptProfile;
      }
    | undefined;
  /**
   * Gives undefined for a card that can't be shown, which ends in a refusal, not an error.
   */
  readonly cards: { readonly shown: (cardId: string) => Card | undefined };
  readonly tasks: { readonly get: (taskId: string) => TaskRecord | undefined };
  readonly repos: { readonly get: (repoId: string) => { readonly path: string } | undefined };
}

/** What the captain's windows ask of the tasks' browsers. */
export function browserHandlers({ privateSites, taskBrowsers: all, cards, tasks, repos }: BrowserServices) {
  // Made once, when the table is built, and shared by the handlers; the other refusal texts are
  // made at the moment of refusing.
  const none: TaskBrowserOutcome = { ok: false, text: taskBrowserNoneHere() };
  // Takes the text as a function, so it is built only for a refusal.
  const refusedUnless = (isDone: boolean, text: () => string): TaskBrowserOutcome =>
    isDone ? OK : { ok: false, text: text() };
  // Copies the list into a new array on each call; adding and removing answer with it too, so a
  // window gets the state after its change.
  const sites = () => ({ sites: [...privateSites.all()] });
  return handlers({
    'amx:browser:watch'(taskId) {
      const viewer = currentViewer();
      // Watching needs both a browser service and a known viewer, since the feed is kept per task
      // and viewer.
      if (!all || !viewer) return { watching: false };
      all.feed.watch(taskId, viewer);
      return { watching: true };
    },
    'amx:browser:unwatch'(taskId) {
      const viewer = currentViewer();
      if (viewer) all?.feed.unwatch(taskId, viewer);
      return OK;
    },
    // Has three good or bad ends besides a browser that isn't running: plain OK without a picture
    // when the eyes aren't careful, the picture as base64, or a refusal.
    async 'amx:browser:still'(taskId) {
      const browser = all?.browsers.current(taskId);
      if (!browser) return { ok: false, text: taskBrowserNotRunning() };
      if (!eyesFor(browser).isCareful) return OK;
      // No picture is taken while the browser is with the captain; that case and a picture that
      // fails to come share one refusal.
      const png = isWithCaptain(browser) ? undefined : await pictureToMark(browser);
      return png ? { ok: true, png: png.toString('base64') } : { ok: false, text: taskBrowserPointTheirs() };
    },
    async 'amx:browser:size'(taskId, size) {
      if (!all) return none;
      const browser = all.browsers.current(taskId);
      // The answer waits for the resize, and a task without a running browser is refused.
      if (browser) await all.browsers.resize(browser, size);
      return refusedUnless(browser !== undefined, taskBrowserNotRunning);
    },
    'amx:browser:take': async (...browser) => (await all?.hands.takeControl(...browser)) ?? none,
    'amx:browser:return': async (...browser) => (await all?.hands.returnControl(...browser)) ?? none,
    'amx:browser:input': async (...inputs) => (await all?.hands.input(...inputs)) ?? none,
    'amx:browser:ask': (...answer) => all?.hands.answerAsk(...answer) ?? none,
    'amx:browser:files': async (...files) => (await all?.hands.chooseFiles(...files)) ?? none,
    'amx:browser:reopen': async (taskId) => (await all?.opens.reopen(taskId)) ?? none,
    'amx:browser:stop': async (taskId) =>
      all ? refusedUnless((await all.browsers.stopByCaptain(taskId)).ok, taskBrowserNotRunning) : none,

    'amx:browser:sign-ins': () => ({
      available: all !== undefined,
      signIns: (all?.signIns.records() ?? []).map(({ via: _, ...signIn }) => signIn),
    }),
    'amx:browser:sign-in-rule': (site, id, automatic) =>
      all ? refusedUnless(all.signIns.setRule(site, id, automatic), taskBrowserSignInGone) : none,
    // Goes through the kept profile, not the sign-in records, and answers OK whatever the removal
    // returns.
    async 'amx:browser:sign-in-remove'(site) {
      await all?.profile.remove(site);
      return all ? OK : none;
    },
    async 'amx:browser:sign-ins-remove-all'() {
      await all?.profile.removeAll();
      return all ? OK : none;
    },

    'amx:browser:private-sites': sites,
    'amx:browser:private-site-allow'(site) {
      // The two named results are errors and are thrown; any other result counts as done and
      // answers with the list.
      const added = privateSites.add(site);
      if (added === 'one-part') throw new Error(taskBrowserSiteParts());
      if (added === 'address') throw new Error(taskBrowserSiteAddress());
      return sites();
    },
    'amx:browser:private-site-remove'(site) {
      privateSites.remove(site);
      return sites();
    },

    async 'amx:cards:open-page'(cardId) {
      // An unknown card gives an empty object, so its missing attachment fails the check below. A
      // page must also belong to the same task as its card.
      const { attachment, taskId } = cards.shown(cardId) ?? {};
      if (attachment?.kind !== 'page' || attachment.taskId !== taskId) {
        return { refusal: taskBrowserNoPageOnCard() };
      }
      const project = repos.get(tasks.get(taskId)?.repoId ?? '');
      if (!project) return { refusal: taskBrowserProjectGone() };
      const { path } = attachment;
      // Checked before the browser services, so a page that is gone is reported as such even where
      // no browser could open it.
      if (!(await hasProjectPage(project.path, path))) return { refusal: taskBrowserPageGone({ path }) };
      if (!all) return { refusal: taskBrowserNoneHere() };
      // The folder comes from the task's repo and the path from the card; on success the handle is
      // returned together with the task id.
      const opened = await all.opens.openPage(taskId, { folder: project.path, path });
      return opened.ok ? { browser: { taskId, ...opened.handle } } : { refusal: opened.text };
    },
  });
}
