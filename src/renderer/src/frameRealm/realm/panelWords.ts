// The words of the app's own panels, which follow the reader's language. Each panel's stand in a message area of its name.

export {
  activityPanelDone,
  activityPanelEmpty,
  activityPanelNews,
  activityPanelProblem,
  activityPanelUnread,
  activityPanelWarning,
} from '../../../../shared/i18n/messages.ts';
