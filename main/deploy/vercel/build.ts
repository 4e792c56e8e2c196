// The second step: has Vercel build the commit, unless it has done so already.

import { counted } from '../../../common/amounts'
import { StepError } from '../steps/errors'
import type { StepContext, StepResult, VercelPlan } from '../steps/records'
import type { Pace } from '../steps/retry'
import { NO_DEPLOYMENT, type Vercel, VercelError } from './client'
import {
  type BuildLine,
  createDeployment,
  type Followed,
  findDeployment,
  followBuild,
  getDeployment,
  hasEnded,
  type SentFile,
  uploadFiles,
  type VercelDeployment,
} from './deployments'
import { onVercel } from './on-vercel'
import type { Target } from './projects'
import { sourceOf } from './source-files'

const MINUTE_MS = 60_000
const MOST_NAMED = 10
const LONGEST_CAUSE = 300

interface Commit {
  sha: string
  projectId: string
  target: Target
}

export async function buildOnVercel(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { environment, plan, add } = context
  const { sha, vercel } = plan
  if (!vercel?.projectId) throw new StepError('The Vercel project isn’t known yet: retry from step 1.')
  const known = await knownDeployment(context, pace)
  if (known?.state === 'READY') {
    return ready(context, vercel, known, vercel.isKept ? 'kept for the rollback' : 'already built')
  }
  if (!sha) {
    throw new StepError('Plovin doesn’t know which commit this deployment ships.', [
      'Deploy again from the stage: a new deployment of the deploy branch.',
    ])
  }
  const target = environment === 'production' ? 'production' : 'preview'
  const commit: Commit = { sha, projectId: vercel.projectId, target }
  const since = Date.parse(vercel.preparedAt ?? '')
  const made = since
    ? await look(context, connection => findDeployment(connection, { ...commit, since }), pace)
    : null
  if (made?.state === 'READY') return ready(context, vercel, made, 'already built')
  const goesOn = made && !hasEnded(made)
  if (goesOn) add(`Following ${made.id}: Vercel is already building this commit.`)
  const deployment = goesOn ? made : await create(context, commit, vercel.project, made?.id, pace)
  await keep(context, vercel, deployment)
  add(`Deployment ${deployment.id} · https://${deployment.url}`, 'ok')
  if (deployment.inspectorUrl) add(`On Vercel: ${deployment.inspectorUrl}`, 'dim')
  return follow(context, vercel, deployment, pace)
}

/** The one that the plan names. Null: it names none, or Vercel has it no more. */
export async function knownDeployment(context: StepContext, pace: Pace): Promise<VercelDeployment | null> {
  const id = context.plan.vercel?.deploymentId
  return id ? look(context, vercel => getDeployment(vercel, id), pace) : null
}

/** For what only saves work: null when Vercel can't tell. Without a connection, nothing can be built either. */
const look = <T>(
  context: StepContext,
  question: (vercel: Vercel) => Promise<T>,
  pace: Pace,
): Promise<T | null> =>
  onVercel(
    context,
    vercel =>
      question(vercel).catch(error => {
        if (error instanceof VercelError && !error.network && !error.grant) return null
        throw error
      }),
    pace,
  )

async function keep(context: StepContext, vercel: VercelPlan, deployment: VercelDeployment): Promise<void> {
  vercel.deploymentId = deployment.id
  if (deployment.url) vercel.url = deployment.url
  if (deployment.inspectorUrl !== null) vercel.inspectorUrl = deployment.inspectorUrl
  await context.savePlan()
}

export async function ready(
  context: StepContext,
  vercel: VercelPlan,
  deployment: VercelDeployment,
  how: 'already built' | 'kept for the rollback' | 'ready',
): Promise<StepResult> {
  const { id, url } = deployment
  await keep(context, vercel, deployment)
  context.add(how === 'ready' ? `Ready: https://${url}` : `Reusing ${id} (https://${url}): ${how}.`, 'ok')
  return {
    detail: `${id} · ${url} · ${how}`,
    fact: { kind: 'container', value: url, tone: 'default' },
    used: true,
  }
}

async function create(
  context: StepContext,
  commit: Commit,
  name: string,
  /** A build of the commit that has failed. */
  failed: string | undefined,
  pace: Pace,
): Promise<VercelDeployment> {
  const { project, deployment, checkout, add, activity } = context
  const { sha, projectId, target } = commit
  activity('Reading the commit’s files…')
  const { files, skipped, subject, remoteUrl } = await sourceOf(checkout, sha).catch(error => {
    throw error instanceof StepError
      ? error
      : new StepError(`Couldn’t read the commit’s files: ${(error as Error).message}`)
  })
  for (const path of skipped.slice(0, MOST_NAMED)) {
    add(`Left out ${path} (a symlink or submodule: Vercel’s file list has no place for it).`, 'warn')
  }
  if (skipped.length > MOST_NAMED) add(`… and ${skipped.length - MOST_NAMED} more left out.`, 'warn')
  const size = files.reduce((sum, file) => sum + file.size, 0)
  add(`${counted(files.length, 'file')} · ${(size / 2 ** 20).toFixed(1)} MB at ${sha.slice(0, 7)}.`)

  const sent = new Map<string, SentFile>()
  let askedAt: number | null = null
  const find = async (vercel: Vercel) => {
    const found = askedAt && (await findDeployment(vercel, { ...commit, since: askedAt - MINUTE_MS }))
    return found && found.id !== failed ? found : null
  }
  return onVercel(
    context,
    async vercel => {
      // The answer to the try before may be all that got lost.
      const made = await find(vercel)
      if (made) return made
      await uploadFiles(vercel, files, sent, (done, total) =>
        activity(`Uploading to Vercel (${done}/${total})…`),
      )
      add(`Uploaded ${counted(sent.size, 'distinct file')}.`, 'ok')
      activity('Creating the deployment…')
      askedAt = Date.now()
      const request = {
        project: { id: projectId, name },
        target,
        files: files.map(({ path, id }) => ({ file: path, ...sent.get(id)! })),
        product: project,
        deployment,
        git: { sha, ref: project.facts.branch || 'main', message: subject, remoteUrl },
      }
      return createDeployment(vercel, request).catch(async error => {
        const found = error instanceof VercelError && error.code === NO_DEPLOYMENT && (await find(vercel))
        if (!found) throw error
        const text = `Vercel’s answer didn’t name the deployment: found ${found.id}, the one it made of this commit.`
        add(text, 'warn')
        return found
      })
    },
    pace,
  )
}

async function follow(
  context: StepContext,
  vercel: VercelPlan,
  { id }: VercelDeployment,
  pace: Pace,
): Promise<StepResult> {
  const { signal, add, activity } = context
  const followed: Followed = { at: null, state: null }
  const errors: string[] = []
  const onLine = ({ text, isError }: BuildLine) => {
    add(text, isError ? 'error' : 'info')
    if (isError) errors.push(text.slice(0, LONGEST_CAUSE))
  }
  const onState = (state: string) => activity(`Vercel: ${state.toLowerCase()}…`)
  const built = await onVercel(
    context,
    connection => followBuild(connection, id, followed, { onLine, onState, signal, ...pace }),
    pace,
  )
  if (built.state === 'READY') return ready(context, vercel, built, 'ready')
  const blameless = { toolId: null }
  if (built.state === 'CANCELED') {
    const cause = 'Someone canceled it in Vercel’s dashboard: deploy again.'
    throw new StepError('The build was canceled on Vercel.', [cause], blameless)
  }
  const link = built.inspectorUrl ?? vercel.inspectorUrl
  if (built.state === 'BLOCKED') {
    const cause = `Vercel builds only for members of the team and within its limits: what to do is told there${link ? `: ${link}` : '.'}`
    const reason = built.error ? `: ${built.error.replace(/\.$/, '')}` : ''
    throw new StepError(`Vercel has blocked the deployment${reason}.`, [cause], blameless)
  }
  throw new StepError(
    `The build on Vercel failed${built.error ? `: ${built.error}` : ''}.`,
    [...errors.slice(-2), `The whole build log is on Vercel${link ? `: ${link}` : ''}.`],
    blameless,
  )
}
