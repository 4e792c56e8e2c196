// Vercel's deployments: making one of a commit's files, and following its build.

import { setTimeout as wait } from 'node:timers/promises'
import { z } from 'zod'
import { isObject } from '../../../common/texts'
import { githubRepo } from '../../git'
import { shortHash } from '../steps/names'
import type { StepContext } from '../steps/records'
import { isNotFound, LONG_CALL_MS, NO_DEPLOYMENT, type Vercel, VercelError } from './client'
import type { Target } from './projects'
import type { SourceFile } from './source-files'

const AT_ONCE = 4
const POLL_S = 4
const BUILD_MINUTES = 20
const LONGEST_MESSAGE = 500

export interface VercelDeployment {
  id: string
  /** Without a scheme. */
  url: string
  /** "READY", "ERROR", "CANCELED", "BLOCKED" …, or on its way there. */
  state: string
  inspectorUrl: string | null
  error: string | null
  /** The id and the time of the deployment that had it made; null where somebody else did. */
  madeFor: string | null
  since: string | null
}

const optional = z.string().min(1).optional().catch(undefined)
const DeploymentAnswer = z
  .object({
    id: optional,
    uid: optional,
    url: optional,
    inspectorUrl: optional,
    readyState: optional,
    state: optional,
    status: optional,
    errorMessage: optional,
    errorCode: optional,
    readyStateReason: optional,
    meta: z.object({ plovinDeployment: optional, plovinSince: optional }).optional().catch(undefined),
  })
  .transform((answer): VercelDeployment | null => {
    const id = answer.id ?? answer.uid
    if (!id) return null
    return {
      id,
      url: answer.url?.replace(/^https?:\/\//, '') ?? '',
      state: answer.readyState ?? answer.state ?? answer.status ?? 'QUEUED',
      inspectorUrl: answer.inspectorUrl ?? null,
      error: answer.errorMessage ?? answer.readyStateReason ?? answer.errorCode ?? null,
      madeFor: answer.meta?.plovinDeployment ?? null,
      since: answer.meta?.plovinSince ?? null,
    }
  })

const FINAL = ['READY', 'ERROR', 'CANCELED', 'BLOCKED', 'DELETED']

export const hasEnded = ({ state }: Pick<VercelDeployment, 'state'>): boolean => FINAL.includes(state)

const deploymentIn = (answer: unknown): VercelDeployment | null =>
  DeploymentAnswer.safeParse(answer).data ??
  (isObject(answer) ? (DeploymentAnswer.safeParse(answer.deployment).data ?? null) : null)

/** As Vercel knows it. */
export interface SentFile {
  sha: string
  size: number
}

/**
 * Sends each content once. `sent` has those that Vercel knows already, by git's name of the content, and gets the
 * others: a second try goes on where the first one has ended.
 */
export async function uploadFiles(
  vercel: Vercel,
  files: readonly SourceFile[],
  sent: Map<string, SentFile>,
  onProgress: (done: number, total: number) => void,
): Promise<void> {
  const contents = new Map(files.map(file => [file.id, file]))
  const left = [...contents.values()].filter(({ id }) => !sent.has(id))
  const work = async () => {
    for (let file = left.shift(); file; file = left.shift()) {
      const { data, sha1 } = await file.read()
      const args = { requestBody: data.toString('base64'), contentLength: data.length, xVercelDigest: sha1 }
      await vercel.call('upload_file', args, LONG_CALL_MS)
      sent.set(file.id, { sha: sha1, size: data.length })
      onProgress(sent.size, contents.size)
    }
  }
  try {
    await Promise.all(Array.from({ length: AT_ONCE }, work))
  } finally {
    left.length = 0
  }
}

interface NewVercelDeployment {
  project: { id: string; name: string }
  target: Target
  files: ({ file: string } & SentFile)[]
  product: StepContext['project']
  deployment: StepContext['deployment']
  git: { sha: string; ref: string; message: string | null; remoteUrl: string | null }
}

export async function createDeployment(
  vercel: Vercel,
  { project, target, files, product, deployment: { id, createdAt }, git }: NewVercelDeployment,
): Promise<VercelDeployment> {
  const gitMetadata = {
    commitSha: git.sha,
    commitRef: git.ref,
    dirty: false,
    ...(git.message && { commitMessage: git.message.slice(0, LONGEST_MESSAGE) }),
    ...(git.remoteUrl && { remoteUrl: git.remoteUrl }),
  }
  const meta = { ...originOf(product), plovinDeployment: id, plovinSince: createdAt }
  const requestBody = {
    name: project.name,
    project: project.id,
    files,
    meta,
    gitMetadata,
    ...(target === 'production' && { target }),
  }
  const args = { requestBody, skipAutoDetectionConfirmation: '1' }
  const answer = await vercel.call('create_deployment', args, LONG_CALL_MS)
  const deployment = deploymentIn(answer)
  if (deployment) return deployment
  const causes = [`Its answer: ${JSON.stringify(answer ?? null).slice(0, 300)}`]
  throw new VercelError('Vercel didn’t answer with a deployment.', { causes, code: NO_DEPLOYMENT })
}

const Listed = z.object({
  target: z.string().nullish().catch(null),
  created: z.number().optional().catch(undefined),
  createdAt: z.number().optional().catch(undefined),
})

async function listDeployments(vercel: Vercel, which: object): Promise<unknown[]> {
  const answer = await vercel.call('list_deployments', { ...which, limit: 20 })
  const list = isObject(answer) ? answer.deployments : answer
  const all = isObject(list) ? list.deployments : list
  return Array.isArray(all) ? all : []
}

/** Kept with each deployment, to know the product again. */
const originOf = ({ id, facts }: StepContext['project']) => {
  const address = facts.repositoryUrl || facts.repository || ''
  const repository = githubRepo(address)?.toLowerCase() ?? address
  return { plovinProject: id, plovinRepository: shortHash(repository) }
}

/** Whether the application has only ever deployed other products there. What Vercel doesn't tell counts as no. */
export async function isOfAnother(
  vercel: Vercel,
  projectId: string,
  product: StepContext['project'],
): Promise<boolean> {
  const all = await listDeployments(vercel, { projectId }).catch(error => {
    if (error instanceof VercelError && !error.network && !error.grant) return []
    throw error
  })
  const own = Object.entries(originOf(product))
  const origins = all.flatMap(one => (isObject(one) && isObject(one.meta) ? [one.meta] : []))
  const known = origins.filter(origin => origin.plovinProject)
  return known.length > 0 && !known.some(origin => own.some(([name, value]) => origin[name] === value))
}

/** The newest of a commit that was made since then, in milliseconds. */
export async function findDeployment(
  vercel: Vercel,
  { projectId, sha, since, target }: { projectId: string; sha: string; since: number; target: Target },
): Promise<VercelDeployment | null> {
  const found = (await listDeployments(vercel, { projectId, sha, since })).flatMap(entry => {
    const deployment = deploymentIn(entry)
    const listed = Listed.safeParse(entry).data
    const at = listed?.created ?? listed?.createdAt ?? 0
    return deployment && (listed?.target ?? 'preview') === target && at >= since ? [{ deployment, at }] : []
  })
  return found.sort((a, b) => b.at - a.at)[0]?.deployment ?? null
}

/** By its id, or by an address that leads to it. */
export async function getDeployment(vercel: Vercel, idOrUrl: string): Promise<VercelDeployment> {
  const deployment = deploymentIn(await vercel.call('get_deployment', { idOrUrl }))
  if (deployment) return deployment
  throw new VercelError(`Vercel doesn’t know the deployment ${idOrUrl}.`, { code: 'not_found' })
}

/** Null: the address leads to none that this account can see. */
export const deploymentAt = (vercel: Vercel, address: string): Promise<VercelDeployment | null> =>
  getDeployment(vercel, address).catch(error => {
    if (
      isNotFound(error) ||
      (error instanceof VercelError && ['403', 'forbidden'].includes(error.code ?? ''))
    ) {
      return null
    }
    throw error
  })

// ── The build ────────────────────────────────────────────────────────────────────────────────────────────────────

export interface BuildLine {
  text: string
  isError: boolean
}

/** How far a build was followed. */
export interface Followed {
  /** The time of the last line. */
  at: number | null
  state: string | null
}

interface Following {
  onLine(line: BuildLine): void
  onState(state: string): void
  signal: AbortSignal
  secondMs?: number
}

/** Until it has ended, however that may be. A second try goes on at `followed`. */
export async function followBuild(
  vercel: Vercel,
  id: string,
  followed: Followed,
  { onLine, onState, signal, secondMs = 1000 }: Following,
): Promise<VercelDeployment> {
  const end = performance.now() + BUILD_MINUTES * 60 * secondMs
  let withLines = true
  for (;;) {
    const deployment = await getDeployment(vercel, id)
    const { state } = deployment
    if (state !== followed.state) onState(state)
    followed.state = state
    if (withLines) {
      // The build counts, not what it says.
      withLines = await readLines(vercel, id, followed, onLine).then(
        () => true,
        () => false,
      )
    }
    if (hasEnded(deployment)) return deployment
    if (performance.now() > end) {
      throw new VercelError(`The build on Vercel didn’t finish in ${BUILD_MINUTES} minutes.`, {
        causes: ['Vercel’s build queue is busy, or the build hangs (open it on Vercel).'],
      })
    }
    await wait(POLL_S * secondMs, undefined, { signal }).catch(() => {
      throw new VercelError('Canceled.')
    })
  }
}

async function readLines(
  vercel: Vercel,
  idOrUrl: string,
  followed: Followed,
  onLine: Following['onLine'],
): Promise<void> {
  const answer = await vercel.call('list_deployment_events', {
    idOrUrl,
    builds: 1,
    direction: 'forward',
    limit: 200,
    ...(followed.at !== null && { since: followed.at + 1 }),
  })
  const events = isObject(answer) ? answer.events : answer
  for (const event of Array.isArray(events) ? events.filter(isObject) : []) {
    const payload = isObject(event.payload) ? event.payload : {}
    const said = payload.text ?? event.text
    const text = typeof said === 'string' ? said.trimEnd() : ''
    const at = Number(event.created ?? event.date ?? payload.date ?? payload.created ?? 0)
    followed.at = Math.max(followed.at ?? 0, at || 0)
    if (text) onLine({ text, isError: /stderr|error/.test(String(event.type)) })
  }
}
