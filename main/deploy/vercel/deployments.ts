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

/** So many files are sent at the same time. */
const AT_ONCE = 4
/** Seconds between two looks at a build. */
const POLL_S = 4
const BUILD_MINUTES = 20
const LONGEST_MESSAGE = 500

export interface VercelDeployment {
  id: string
  /** "shop-1a2b3c.vercel.app", without a scheme. */
  url: string
  /** "QUEUED", "BUILDING" and the like, and at the end one of `FINAL`. */
  state: string
  inspectorUrl: string | null
  error: string | null
  /** The id of this application's deployment that it was made for, and when that was created. Null: somebody else has made it. */
  madeFor: string | null
  since: string | null
}

/** A text that may be missing. Whatever else is in its place counts as missing, too. */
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

/** An answer is the deployment itself, or has it in a field. */
const deploymentIn = (answer: unknown): VercelDeployment | null =>
  DeploymentAnswer.safeParse(answer).data ??
  (isObject(answer) ? (DeploymentAnswer.safeParse(answer.deployment).data ?? null) : null)

/** A file's content as Vercel knows it. */
export interface SentFile {
  sha: string
  size: number
}

/**
 * Sends each content once, however many files have it. `sentFiles` has the contents that Vercel knows already, by the id that
 * git has for them, and gets the others: so a second try goes on where the first one has ended.
 */
export async function uploadFiles(
  vercel: Vercel,
  files: readonly SourceFile[],
  sentFiles: Map<string, SentFile>,
  onProgress: (sentCount: number, total: number) => void,
): Promise<void> {
  const contents = new Map(files.map(file => [file.id, file]))
  const queue = [...contents.values()].filter(({ id }) => !sentFiles.has(id))
  const sendNext = async () => {
    for (let file = queue.shift(); file; file = queue.shift()) {
      const { data, sha1 } = await file.read()
      const args = { requestBody: data.toString('base64'), contentLength: data.length, xVercelDigest: sha1 }
      await vercel.call('upload_file', args, LONG_CALL_MS)
      sentFiles.set(file.id, { sha: sha1, size: data.length })
      onProgress(sentFiles.size, contents.size)
    }
  }
  try {
    await Promise.all(Array.from({ length: AT_ONCE }, sendNext))
  } finally {
    // After a failure, the others end with the file that they are at.
    queue.length = 0
  }
}

interface NewVercelDeployment {
  /** Vercel's project. */
  project: { id: string; name: string }
  target: Target
  files: ({ file: string } & SentFile)[]
  /** This application's project, and its deployment. */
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

/** What a list says of a deployment besides the deployment itself. */
const Listed = z.object({
  target: z.string().nullish().catch(null),
  created: z.number().optional().catch(undefined),
  createdAt: z.number().optional().catch(undefined),
})

async function listDeployments(vercel: Vercel, filter: object): Promise<unknown[]> {
  const answer = await vercel.call('list_deployments', { ...filter, limit: 20 })
  // The list may lie in a field "deployments", and that in another one.
  const list = isObject(answer) ? answer.deployments : answer
  const innerList = isObject(list) ? list.deployments : list
  return Array.isArray(innerList) ? innerList : []
}

/** Written to each deployment on Vercel, so that the product is recognised later. */
const originOf = ({ id, facts }: StepContext['project']) => {
  const address = facts.repositoryUrl || facts.repository || ''
  const repository = githubRepo(address)?.toLowerCase() ?? address
  return { plovinProject: id, plovinRepository: shortHash(repository) }
}

/**
 * Whether this application has deployed to Vercel's project, but never this product, as far as the newest 20 deployments there tell. False
 * also when Vercel doesn't list them.
 */
export async function isOfAnother(
  vercel: Vercel,
  projectId: string,
  product: StepContext['project'],
): Promise<boolean> {
  const deployments = await listDeployments(vercel, { projectId }).catch(error => {
    if (error instanceof VercelError && !error.network && !error.grant) return []
    throw error
  })
  const ownOrigin = Object.entries(originOf(product))
  const origins = deployments
    .flatMap(one => (isObject(one) && isObject(one.meta) ? [one.meta] : []))
    .filter(origin => origin.plovinProject)
  const isThisProduct = (origin: Record<string, unknown>) =>
    ownOrigin.some(([name, value]) => origin[name] === value)
  return origins.length > 0 && !origins.some(isThisProduct)
}

/** The commit's newest deployment that was made at `since` or later, in milliseconds. */
export async function findDeployment(
  vercel: Vercel,
  { projectId, sha, since, target }: { projectId: string; sha: string; since: number; target: Target },
): Promise<VercelDeployment | null> {
  const entries = await listDeployments(vercel, { projectId, sha, since })
  const deployments = entries.flatMap(entry => {
    const deployment = deploymentIn(entry)
    const listed = Listed.safeParse(entry).data
    const createdAt = listed?.created ?? listed?.createdAt ?? 0
    const fits = (listed?.target ?? 'preview') === target && createdAt >= since
    return deployment && fits ? [{ deployment, createdAt }] : []
  })
  const [newest] = deployments.sort((one, other) => other.createdAt - one.createdAt)
  return newest?.deployment ?? null
}

/** Takes the deployment's id, or an address that leads to it. */
export async function getDeployment(vercel: Vercel, idOrUrl: string): Promise<VercelDeployment> {
  const deployment = deploymentIn(await vercel.call('get_deployment', { idOrUrl }))
  if (deployment) return deployment
  throw new VercelError(`Vercel doesn’t know the deployment ${idOrUrl}.`, { code: 'not_found' })
}

/** The deployment that an address leads to. Null: there is none that this account can see. */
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

/** How far a build was followed, so that a second try can go on there. */
export interface Followed {
  /** The time of the last line that was read, in milliseconds. Null: none was. */
  lastLineAt: number | null
  /** The state that was shown last. */
  state: string | null
}

interface Following {
  onLine(line: BuildLine): void
  onState(state: string): void
  signal: AbortSignal
  /** How long a second takes: tests make it shorter. */
  secondMs?: number
}

/** Waits until the build has ended, in whichever state, and shows its lines on the way. */
export async function followBuild(
  vercel: Vercel,
  id: string,
  followed: Followed,
  { onLine, onState, signal, secondMs = 1000 }: Following,
): Promise<VercelDeployment> {
  const deadline = performance.now() + BUILD_MINUTES * 60 * secondMs
  let canReadLines = true
  for (;;) {
    const deployment = await getDeployment(vercel, id)
    const { state } = deployment
    if (state !== followed.state) onState(state)
    followed.state = state
    if (canReadLines) {
      // Lines that can't be read don't stop the build.
      canReadLines = await readLines(vercel, id, followed, onLine).then(
        () => true,
        () => false,
      )
    }
    if (hasEnded(deployment)) return deployment
    if (performance.now() > deadline) {
      throw new VercelError(`The build on Vercel didn’t finish in ${BUILD_MINUTES} minutes.`, {
        causes: ['Vercel’s build queue is busy, or the build hangs (open it on Vercel).'],
      })
    }
    await wait(POLL_S * secondMs, undefined, { signal }).catch(() => {
      throw new VercelError('Canceled.')
    })
  }
}

/** Reads the lines that have come since the last time. */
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
    ...(followed.lastLineAt !== null && { since: followed.lastLineAt + 1 }),
  })
  const events = isObject(answer) ? answer.events : answer
  for (const event of Array.isArray(events) ? events.filter(isObject) : []) {
    const payload = isObject(event.payload) ? event.payload : {}
    const rawText = payload.text ?? event.text
    const text = typeof rawText === 'string' ? rawText.trimEnd() : ''
    const time = Number(event.created ?? event.date ?? payload.date ?? payload.created ?? 0)
    followed.lastLineAt = Math.max(followed.lastLineAt ?? 0, time || 0)
    if (text) onLine({ text, isError: /stderr|error/.test(String(event.type)) })
  }
}
