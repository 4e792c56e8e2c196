// Finds out about a project and its tools what the setup's dialog shows and suggests. Facts from this computer are there at
// once. Docker, Vercel and GitHub take longer: until they answer, their last answers count.

import { exposedPort, suggestedHostname } from '../../../agents'
import { hostLabel, readProxyLogin, readTestHost } from '../../../connectors'
import { getShellEnv, which } from '../../../core/process'
import type { Result } from '../../../core/result'
import { within } from '../../../core/time-limit'
import { composeFacts } from '../../../deploy/compose/facts'
import { fileOf, pickWorkflow } from '../../../deploy/github-actions/pick-workflow'
import { portPair, slugOf } from '../../../deploy/steps/names'
import { withVercel } from '../../../deploy/vercel/client'
import { listTeams, type Team } from '../../../deploy/vercel/projects'
import { github, githubRepo, readInside } from '../../../git'
import { hasGrant, hostedServer } from '../../../integrations'
import { stageRoute } from '../../common/deploying/deployments'
import { readEnvExample } from '../../common/deploying/setup/variables'
import { repositoryOf } from '../../common/record'
import type { Stage08Memory } from '../memory'
import type { DeployFacts } from '../records'

export const NO_FACTS: DeployFacts = {
  host: null,
  proxyManager: null,
  cloudflare: false,
  playwright: false,
  dockerfile: null,
  exposedPort: null,
  suggestedHostname: null,
  compose: null,
  envExample: null,
  autoHostPorts: [0, 0],
  vercel: null,
  githubActions: null,
}

/** Reads the facts that need no more than this computer. */
export async function readFacts(record: Stage08Memory): Promise<void> {
  const { project, setup, checkout } = record
  const route = stageRoute(record)
  const dockerfile = setup?.dockerfile || 'Dockerfile'
  const [host, login, cloudflare, playwright, file, envExample, vercel] = await Promise.all([
    readTestHost(),
    readProxyLogin(),
    hasGrant(hostedServer('cloudflare')),
    getShellEnv().then(env => which('playwright-mcp', env)),
    checkout && readInside(checkout.path, dockerfile).catch(() => null),
    checkout && readEnvExample(checkout.path).catch(() => null),
    route === 'vercel' && hasGrant(hostedServer('vercel')),
  ])
  const isGithubConnected = record.integrations.some(
    ({ toolId, status }) => ['github_actions', 'github'].includes(toolId) && status === 'connected',
  )
  record.host = host
  record.facts = {
    ...record.facts,
    host: host && { label: hostLabel(host), address: host.host, user: host.user },
    proxyManager: login && { url: login.url, host: new URL(login.url).hostname },
    cloudflare,
    envExample,
    playwright: playwright !== null,
    dockerfile: file === null ? null : dockerfile,
    exposedPort: exposedPort(file ?? ''),
    suggestedHostname: suggestedHostname(project, login?.url),
    autoHostPorts: portPair(project.id),
    vercel:
      route === 'vercel'
        ? {
            teams: null,
            error: null,
            ...record.facts.vercel,
            authorized: Boolean(vercel),
            suggestedProject: setup?.vercel?.project ?? slugOf(project),
          }
        : null,
    githubActions:
      route === 'github_actions'
        ? {
            workflows: [],
            error: null,
            suggested: null,
            ...record.facts.githubActions,
            authorized: isGithubConnected,
            repository: githubRepo(repositoryOf(project)),
          }
        : null,
  }
}

/** Puts the slow facts of the old record into a new one: they count until they are read again. */
export const keepFacts = (
  old: DeployFacts,
  { vercel, githubActions, ...facts }: DeployFacts,
): DeployFacts => ({
  ...facts,
  compose: old.compose,
  vercel: vercel && { ...old.vercel, ...vercel, teams: old.vercel?.teams ?? null },
  githubActions: githubActions && {
    ...githubActions,
    ...(old.githubActions && {
      workflows: old.githubActions.workflows,
      suggested: old.githubActions.suggested,
    }),
  },
})

/** Reads the facts that take time: from Docker on this computer, Vercel and GitHub. Never throws. */
export async function readSlowFacts(record: Stage08Memory): Promise<void> {
  const { checkout, setup } = record
  // The user may authorize another account next, which has other teams.
  if (record.facts.vercel?.authorized === false) teamsAnswer = null
  const [compose, teams, workflows] = await Promise.all([
    // Also read when the user has switched compose off, so that the file can still be chosen.
    checkout ? composeFacts(checkout.path, setup?.compose?.file ?? null).catch(() => null) : null,
    record.facts.vercel?.authorized ? vercelTeams() : null,
    record.facts.githubActions?.authorized && record.facts.githubActions.repository
      ? github.listWorkflows(record.facts.githubActions.repository)
      : null,
  ])
  record.facts = {
    ...record.facts,
    compose,
    vercel: record.facts.vercel && { ...record.facts.vercel, ...(teams ?? { teams: null, error: null }) },
    githubActions: record.facts.githubActions && {
      ...record.facts.githubActions,
      ...(workflows && workflowsIn(workflows, setup?.githubActions?.workflow)),
    },
  }
}

function workflowsIn(answer: Result<github.Workflow[]>, configured: string | null | undefined) {
  if (!answer.ok) return { error: answer.error.message }
  const suggested = pickWorkflow(answer.data, configured, 'test')
  const workflows = answer.data
    .filter(({ state }) => state === 'active')
    .map(workflow => ({ ...workflow, file: fileOf(workflow) }))
  return { workflows, suggested: suggested && fileOf(suggested), error: null }
}

// ── Vercel's teams ───────────────────────────────────────────────────────────────────────────────────────────────

/** How long an answer of Vercel counts before it is asked again. */
const TEAMS_VALID_MS = 5 * 60_000
const FAILURE_VALID_MS = 30_000
const ASK_MS = 30_000

interface Teams {
  teams: Team[] | null
  error: string | null
}

let teamsAnswer: (Teams & { url: string; until: number }) | null = null

/** Reads the account's teams, unless they are known. With more than one, the user has to choose before anything can be deployed. */
export async function learnTeams(record: Stage08Memory): Promise<void> {
  const { vercel } = record.facts
  if (!vercel?.authorized || vercel.teams || vercel.error || record.setup?.vercel?.team) return
  const teams = await vercelTeams()
  if (record.facts.vercel) record.facts = { ...record.facts, vercel: { ...record.facts.vercel, ...teams } }
}

async function vercelTeams(): Promise<Teams> {
  const { url } = hostedServer('vercel')
  if (teamsAnswer?.url !== url || Date.now() > teamsAnswer.until) {
    teamsAnswer = await withVercel(null, listTeams, within(ASK_MS)).then(
      teams => ({ url, teams, error: null, until: Date.now() + TEAMS_VALID_MS }),
      (error: Error) => ({ url, teams: null, error: error.message, until: Date.now() + FAILURE_VALID_MS }),
    )
  }
  const { teams, error } = teamsAnswer
  return { teams, error }
}
