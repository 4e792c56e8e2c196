// Collects what a brief tells: how the project is tested and deployed, and what its repository has for that. What other
// areas know of it is asked through `neighbours`: they are built on this one, which can't import them.

import { existsSync } from 'node:fs'
import { isIP } from 'node:net'
import { join } from 'node:path'
import type { ComposeService } from '../../../common/deployments'
import { deployRouteOf, releasesContainer } from '../../../common/deployments'
import { hostLabel } from '../../connectors/ssh/host'
import type { Env } from '../../core/platform'
import { readInside, repoSlug } from '../../git'
import type { Project, Stage } from '../../session/records'
import { type DeploySetup, neighbours } from '../neighbours'
import { composeServices, suggestedService } from './compose'
import type { BriefFacts, DeployFacts, RepoFacts, TestingFacts } from './facts'
import { hostPlatform } from './host-platform'

const DOCKERFILES = ['Dockerfile', 'dockerfile', 'Containerfile']
const COMPOSE_FILES = ['compose.yaml', 'compose.yml', 'docker-compose.yml', 'docker-compose.yaml']

export type BriefProject = Pick<Project, 'id' | 'name' | 'facts' | 'stages'>

/** Null when nothing of the pipeline comes after the code. */
export async function gather(project: BriefProject, folder: string, env: Env): Promise<BriefFacts | null> {
  const stageOf = (kind: Stage['kind']) => project.stages.find(stage => stage.kind === kind)
  const testingStage = stageOf('testing')
  const deployStage = stageOf('deploy_test')
  if (!testingStage && !deployStage) return null
  // A failed question gives null, just like a project without a setup, so everything below then
  // treats the deployment as not configured and works with suggestions.
  const setup = deployStage ? await nullOnFailure(neighbours().deploySetup(project.id)) : null
  const repo = await repoFacts(folder, setup)
  const testing = testingStage ? testingFacts(testingStage) : null
  const deploy = deployStage ? await deployFacts(project, deployStage, setup, repo, env) : null
  return { testing, deploy, releasesContainer: releasesContainer(project.stages), repo }
}

const nullOnFailure = <T>(work: Promise<T | null>): Promise<T | null> => work.catch(() => null)

const testingFacts = ({ mode, tools }: Stage): TestingFacts => ({
  quick: mode === 'quick',
  semgrep: tools.includes('semgrep'),
  sonarqube: tools.includes('sonarqube'),
  playwright: tools.includes('playwright'),
})

/** The first port that a Dockerfile exposes. */
export function exposedPort(dockerfile: string): number | null {
  // Matches at the start of a line in any case: "expose 3000/tcp" gives 3000, while "EXPOSE $PORT"
  // has no digits and is passed over. The word boundary refuses a number of six digits instead of
  // cutting it to five.
  const port = /^[ \t]*EXPOSE\s+(\d{1,5})\b/im.exec(dockerfile)?.[1]
  return port ? Number(port) : null
}

async function repoFacts(folder: string, setup: DeploySetup | null): Promise<RepoFacts> {
  // The order of the names is the order of preference. Empty names are skipped, since joined to
  // the folder they would give the folder itself, which exists.
  const firstPresent = (names: readonly (string | null | undefined)[]) =>
    names.find(name => name && existsSync(join(folder, name))) ?? null
  const read = async (name: string) => (await nullOnFailure(readInside(folder, name))) ?? ''
  // With a setup, its own file is the one looked for and the usual names aren't tried. If that
  // file is absent this is null, though deployFacts still names the setup's path.
  const dockerfile = firstPresent(setup ? [setup.dockerfile] : DOCKERFILES)
  const compose = firstPresent(setup ? [setup.compose?.file] : COMPOSE_FILES)
  return {
    dockerfile,
    exposed: dockerfile ? exposedPort(await read(dockerfile)) : null,
    compose: compose ? { file: compose, services: composeServices(await read(compose)) } : null,
    envExample: await nullOnFailure(neighbours().envExample(folder)),
    dockerignore: existsSync(join(folder, '.dockerignore')),
  }
}

async function deployFacts(
  project: BriefProject,
  { tools }: Stage,
  setup: DeploySetup | null,
  repo: RepoFacts,
  env: Env,
): Promise<DeployFacts> {
  // Each question turns its own failure into null, so a missing host doesn't cost the brief the
  // proxy's address, nor the other way round.
  const [host, login] = await Promise.all([
    nullOnFailure(neighbours().testHost()),
    nullOnFailure(neighbours().proxyLogin()),
  ])
  const route = deployRouteOf(tools)
  const services = repo.compose?.services ?? []
  // A compose file that builds nothing only starts databases and the like, not the product itself.
  const suggestedAppService =
    !setup && services.some(({ build }) => build) ? suggestedService(services) : null
  // The names go into the brief; the values stay behind.
  const variables = Object.keys(setup?.env ?? {})
  // What the setup says wins, then what the repository suggests, then a default. Without a setup,
  // a suggested service with ports [3000, 9229] gives container port 3000, and without such a
  // service the Dockerfile's EXPOSE counts, which may be null too. `hostname` uses `||` so that an
  // empty one also falls through to the suggestion.
  return {
    route,
    configured: setup !== null,
    hostname: setup?.hostname || (route === 'docker' ? suggestedHostname(project, login?.url) : null),
    https: setup?.proxied ?? true,
    containerPort: setup?.containerPort ?? suggestedAppService?.ports[0] ?? repo.exposed,
    dockerfile: setup?.dockerfile ?? repo.dockerfile ?? 'Dockerfile',
    compose: setup ? (setup.compose ?? null) : suggestedCompose(repo, suggestedAppService),
    smokePaths: setup?.smokePaths.length ? setup.smokePaths : ['/'],
    variables,
    derived: (setup?.derived ?? []).filter(name => variables.includes(name)),
    platform: host ? await nullOnFailure(hostPlatform(host, env)) : null,
    host: host && hostLabel(host),
    buildOn: setup?.buildOn ?? 'host',
    ports: setup?.ports ?? [],
    extraHosts: setup?.extraHosts ?? [],
  }
}

const suggestedCompose = ({ compose }: RepoFacts, service: ComposeService | null): DeployFacts['compose'] =>
  compose && service ? { file: compose.file, service: service.name } : null

/** An address in the domain of the proxy manager: "shop-test.example.com" for "proxy.example.com". */
export function suggestedHostname(
  { name, facts }: Pick<BriefProject, 'name' | 'facts'>,
  proxyUrl: string | undefined,
): string | null {
  const proxyHostname = proxyUrl && URL.canParse(proxyUrl) ? new URL(proxyUrl).hostname : ''
  const [, ...domain] = proxyHostname.split('.')
  if (domain.length < 2 || isIP(proxyHostname)) return null
  return `${repoSlug(facts.repository ?? name)}-test.${domain.join('.')}`
}
