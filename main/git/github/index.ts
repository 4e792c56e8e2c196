// What the rest of the main process may ask of GitHub. Operations answer a `Result`, whose failure is a sentence for the
// user. Repositories are named "owner/name".

export { type CheckRun, type CheckRunsReport, type CommitStatus, commitCheckRuns } from './checks'
export { hasCommit, isTip } from './compare'
export {
  cancelConnect,
  disconnect,
  finishConnect,
  type StartedConnection,
  startConnect,
  status,
} from './connection'
export { deploymentEnvironmentUrl } from './deployments'
export { PROVIDERS, type ProviderId, REMOTE, type RemoteProvider } from './providers'
export {
  findPullRequest,
  getPullRequest,
  markReadyForReview,
  mergePullRequest,
  type NewPullRequest,
  openPullRequest,
  type PullRequestDetails,
  type PullRequestInfo,
  pullRequestDiff,
  pullRequestReviews,
  updatePullRequest,
} from './pull-requests'
export {
  type CreatedRepository,
  checkName,
  createRepository,
  type GitHubRepository,
  listBranches,
  listRepositories,
  type NameCheck,
  type NewRepository,
  readRepositoryFile,
} from './repositories'
export { clear, getToken, hasToken, setToken } from './token-store'
export {
  dispatchWorkflow,
  ensureTag,
  getWorkflowRun,
  jobLog,
  listWorkflows,
  rerunFailedJobs,
  type Workflow,
  type WorkflowRunInfo,
  workflowRuns,
  workflowRunsOf,
} from './workflows'
