// What a project's things are called on a host, and how they are found again.

import { createHash } from 'node:crypto'
import { githubRepo, repoFolderName } from '../../git'
import type { DeployEnvironment } from '../records'
import type { StepContext } from './records'

type Project = StepContext['project']

const LONGEST_SLUG = 30

/**
 * A short name for the project in the names of its containers: "My Shop" is "my-shop". What runs on a host is found by it, so it
 * must never be made in another way, although a letter with an accent separates words here.
 */
export const slugOf = ({ name, facts }: Project): string =>
  repoFolderName(facts.repository ?? name)
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, LONGEST_SLUG) || 'app'

/** The image of a build on Vercel is named after the project there: "shop" for "vercel:shop". Null: it is another image. */
export const vercelProjectIn = (image: string | undefined): string | null =>
  /^vercel:(.+)$/.exec(image ?? '')?.[1] ?? null

/** The name of the project's image without a version: "acme/shop" */
export function imageName(project: Project): string {
  const { repository, repositoryUrl } = project.facts
  const onGitHub = githubRepo(repositoryUrl || repository || '')
  return (onGitHub ?? `plovin/${slugOf(project)}`)
    .toLowerCase()
    .split('/')
    .map(part => part.replace(/[^a-z\d]+/g, separatorFor).replace(/^[^a-z\d]+|[^a-z\d]+$/g, '') || 'app')
    .join('/')
}

/** Docker refuses "_shop" and "a..b", which repositories may be called. */
const separatorFor = (signs: string): string => (/^(?:\.|__?|-+)$/.test(signs) ? signs : '-')

/** The name of a stack, its network and its volumes, as long as no other project has that name on the host. */
export const stackName = (project: Project, environment: DeployEnvironment): string =>
  `plovin-${slugOf(project)}-${environment === 'test' ? 'test' : 'production'}`

export const containerName = (project: Project, environment: DeployEnvironment, version: string): string =>
  `${stackName(project, environment)}-${version}`

/** The comment of the environment's DNS record. The record is found again by it. */
export const recordComment = ({
  project,
  environment,
}: Pick<StepContext, 'project' | 'environment'>): string =>
  `Plovin · ${project.name} ${environment === 'test' ? 'test environment' : 'production'}`

/** Equal values have equal hashes, on every computer. */
export const shortHash = (value: unknown): string =>
  createHash('sha256').update(JSON.stringify(value)).digest('hex').slice(0, 12)

// ── Ports ────────────────────────────────────────────────────────────────────────────────────────────────────────

/** The first port that is given out on a host. */
const PORT_BASE = { test: 20_000, production: 24_000 }
const PORT_PAIRS = 2000

/** Each environment of a project has two ports of its own, between which its versions change. */
export function portPair(projectId: string, environment: DeployEnvironment = 'test'): [number, number] {
  let hash = 0
  for (let index = 0; index < projectId.length; index++) {
    hash = (Math.imul(hash, 31) + projectId.charCodeAt(index)) >>> 0
  }
  const first = PORT_BASE[environment] + (hash % PORT_PAIRS) * 2
  return [first, first + 1]
}

// ── Labels ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** A stack and its data are found again by these labels. */
export const stackLabels = ({
  project,
  environment,
}: Pick<StepContext, 'project' | 'environment'>): Record<string, string> => ({
  'plovin.stack': project.id,
  'plovin.environment': environment,
})

/** `hostPort` is the port on which the container is started. */
export const containerLabels = (
  {
    project,
    environment,
    deployment,
    plan,
    setupMark,
  }: Pick<StepContext, 'project' | 'environment' | 'deployment' | 'plan' | 'setupMark'>,
  hostPort: number,
): Record<string, string> => ({
  'plovin.project': project.id,
  'plovin.environment': environment,
  'plovin.version': plan.version,
  'plovin.port': String(hostPort),
  'plovin.deployment': deployment.id,
  'plovin.since': deployment.createdAt,
  'plovin.config': setupMark,
})
