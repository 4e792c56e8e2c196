// What is found out about a project and its tools for the setup. What this computer knows is there at once; what others have to
// be asked for follows, and until then the last answers count.

import { exposedPort, suggestedHost } from '../../../agents'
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

/** From this computer alone. */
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
  const isConnected = record.integrations.some(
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
    suggestedHostname: suggestedHost(project, login?.url),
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
            authorized: isConnected,
            repository: githubRepo(repositoryOf(project)),
          }
        : null,
  }
}

/** Until they are asked again, the others' last answers count. */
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

/** What takes its time: Docker here, Vercel, GitHub. Never throws. */
export async function askAround(record: Stage08Memory): Promise<void> {
  const { checkout, setup } = record
  // The next authorization may be another account's.
  if (record.facts.vercel?.authorized === false) known = null
  const [compose, teams, workflows] = await Promise.all([
    // None, when the user has switched it off: the file may still be chosen.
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

function workflowsIn(read: Result<github.Workflow[]>, configured: string | null | undefined) {
  if (!read.ok) return { error: read.error.message }
  const suggested = pickWorkflow(read.data, configured, 'test')
  const workflows = read.data
    .filter(({ state }) => state === 'active')
    .map(workflow => ({ ...workflow, file: fileOf(workflow) }))
  return { workflows, suggested: suggested && fileOf(suggested), error: null }
}

// ── Vercel's teams ───────────────────────────────────────────────────────────────────────────────────────────────

const TEAMS_MS = 5 * 60_000
const FAILED_MS = 30_000
const ASK_MS = 30_000

interface Teams {
  teams: Team[] | null
  error: string | null
}

let known: (Teams & { url: string; until: number }) | null = null

/** Whether the user has to choose one is known only once Vercel has answered. */
export async function learnTeams(record: Stage08Memory): Promise<void> {
  const { vercel } = record.facts
  if (!vercel?.authorized || vercel.teams || vercel.error || record.setup?.vercel?.team) return
  const teams = await vercelTeams()
  if (record.facts.vercel) record.facts = { ...record.facts, vercel: { ...record.facts.vercel, ...teams } }
}

async function vercelTeams(): Promise<Teams> {
  const { url } = hostedServer('vercel')
  if (known?.url !== url || Date.now() > known.until) {
    known = await withVercel(null, listTeams, within(ASK_MS)).then(
      teams => ({ url, teams, error: null, until: Date.now() + TEAMS_MS }),
      (error: Error) => ({ url, teams: null, error: error.message, until: Date.now() + FAILED_MS }),
    )
  }
  const { teams, error } = known
  return { teams, error }
}
