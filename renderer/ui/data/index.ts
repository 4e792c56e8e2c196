/** What screens load, remember and follow. */
export { useCatalogRoute } from './catalog-route'
export {
  checkConnectivity,
  isOnline,
  NEEDS_CONNECTION,
  onReconnect,
  useConnectivity,
  useOnReconnect,
} from './connectivity'
export { useCopied } from './copying'
export { dropDraft, keptDraft, useDraft } from './drafts'
export {
  forgetRuns,
  publishEcosystem,
  recentFromRuns,
  recentRuns,
  rememberRecent,
  setWeekRuns,
  weekHighlight,
  weekRunCount,
} from './ecosystem'
export { useInbox } from './inbox'
export { InviteLinkProvider, useInviteLink } from './invite-link'
export { useKeepsSecrets, useKeychainProblem, useNotKeptNote, useUntilQuitNote } from './keychain'
export { useArtifacts, useProject } from './project'
export { ProjectsProvider, useProjects } from './projects'
export { useRemembered } from './remembered'
export {
  remoteSupport,
  SUPPORT_ROUTE,
  useRemoteSupport,
} from './remote-support'
export * from './remote-support-words'
export {
  ask,
  asResult,
  type Loaded,
  type LoadOptions,
  NO_ANSWER,
  NO_ANSWER_FROM_APP,
  settle,
  useAction,
  useApi,
} from './requests'
export {
  apiCacheKey,
  apiCacheScope,
  forgetApiCache,
  readApiCache,
  setApiCacheScope,
  trackCachedRefresh,
  useRefreshing,
  writeApiCache,
} from './response-cache'
export { useSaving } from './saving'
export { useCollapsed, useInboxUnread } from './sidebar-state'
export { useStable } from './stable'
export { useStageNews } from './stage-news'
export { useLater, useNow, useOnReturn, usePolling, useSettled, useVisible } from './timers'
export { updateAvailable, updateCopy, useUpdateDialog, useUpdates } from './updates'
