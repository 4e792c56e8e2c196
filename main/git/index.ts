// What the rest of the main process may use of repositories: checkouts, the branches of stages and phases, and the
// commands for those who write to a checkout themselves.

export { beginReports, keepReport } from './checkout/agents-reports'
export { clockAhead } from './checkout/disk-clock'
export { contentOf, fileVersion, lastAuthor } from './checkout/file-version'
export { hold, type Tree } from './checkout/hold'
export { isKeyFile } from './checkout/key-files'
export { linksOut } from './checkout/links-out'
export { newestOfBase } from './checkout/newest-base'
export { githubOf } from './checkout/open'
export { placeInside } from './checkout/place-inside'
export { lockedGit, serialized } from './checkout/queue'
export { readBytesInside, readInside } from './checkout/read-inside'
export type { Suspect } from './checkout/unnamed-files'
export { isNamedIn, suspectFinder } from './checkout/unnamed-files'
export { answerForFiles, leaveFilesOut, noteFindings, usersFiles } from './checkout/users-files'
export { inWorkTree } from './checkout/work-tree'
export { writeInside } from './checkout/write-inside'
export { noteDocument } from './checkout/written'
export { type Checkout, ensureCheckout, findCheckout, GITHUB_HOST } from './checkout-types'
export { isSecret } from './commands/add'
export type { CheckoutHandle } from './commands/git'
export { ApartError, GitError } from './commands/git-error'
export { setSecretsLoader } from './commands/held-back'
export { CONTACT_EMAIL } from './commands/identity'
export { MARKS_AGENT } from './commands/whose-commits'
export * as github from './github'
export {
  concludeStageMerge,
  startBaseMerge,
  stashPhaseWork,
  unresolvedConflicts,
} from './phase-branches/base-merge'
export { commitPhase, phaseUnpushed, pushPhase } from './phase-branches/commit'
export { phaseConflicts } from './phase-branches/conflicts'
export { enterPhase } from './phase-branches/enter'
export { findPhaseCommit } from './phase-branches/find-commit'
export { mergePhaseLocally, settleMergedPhase } from './phase-branches/merge'
export { branchToApprove, noteApproved, ownWork } from './phase-branches/own-work'
export type {
  MergedPhase,
  PhaseCommit,
  PhaseConflict,
  PhaseConflicts,
  PhaseTarget,
} from './phase-branches/records'
export * as plumbing from './plumbing'
export { githubRepo, repoFolderName, repoSlug } from './repositories/addresses'
export { forgetAddress, forgetCheckout } from './repositories/checkouts'
export { type GitHubMirror, registerReposHandlers } from './repositories/handlers'
export { keepLogin } from './repositories/logins'
export { forgetNewRepository, makeRepositoryNamed } from './repositories/new-repositories'
export { getDefaults } from './repositories/settings'
export { isReadOnly } from './stage-branches/approved'
export { type CodeState, checkCode, commitCode, currentCode } from './stage-branches/code'
export { commitFiles, commitStage, commitStageFile } from './stage-branches/commit'
export { enterStage } from './stage-branches/enter'
export { hasUnpushedSecret } from './stage-branches/held'
export { landCommitOnBase } from './stage-branches/land'
export { commitLater, commitNow } from './stage-branches/later'
export { onBaseWork, onKeeping, onState } from './stage-branches/listeners'
export { mergeStage } from './stage-branches/merge'
export { describeMissingWork } from './stage-branches/not-here'
export { running, troubleOf } from './stage-branches/notes'
export { featuresDocName, featuresDocPaths } from './stage-branches/paths'
export { publishApproved, publishProject } from './stage-branches/publish'
export { copyStageFiles, readBaseFile, readStageFile } from './stage-branches/read-file'
export type { CommitMessage, GitProject, StageGitState, StageTarget } from './stage-branches/records'
export { retry } from './stage-branches/retry'
export { state } from './stage-branches/state'
export { stageTip } from './stage-branches/tip'
export type { StageFile } from './stage-branches/write-and-commit'
