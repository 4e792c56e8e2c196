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
/** So many left-out files are named in the log. */
const MOST_NAMED = 10
const LONGEST_CAUSE = 300

/** What a deployment on Vercel is made of. */
interface Commit {
  sha: string
  projectId: string
  target: Target
}

/** `pace` is for tests, which don't wait as long between two tries. */
export async function buildOnVercel(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { environment, plan, add } = context
  const { sha, vercel } = plan
  if (!vercel?.projectId) throw new StepError('The Vercel project isn’t known yet: retry from step 1.')

  const planned = await plannedDeployment(context, pace)
  if (planned?.state === 'READY') {
    return finishBuild(context, vercel, planned, vercel.isKept ? 'kept for the rollback' : 'already built')
  }
  if (!sha) {
    throw new StepError('Plovin doesn’t know which commit this deployment ships.', [
      'Deploy again from the stage: a new deployment of the deploy branch.',
    ])
  }
  const target = environment === 'production' ? 'production' : 'preview'
  const commit: Commit = { sha, projectId: vercel.projectId, target }
  // Since then, Vercel's project has this deployment's variables. An earlier build has others.
  const since = Date.parse(vercel.preparedAt ?? '')
  const existing = since
    ? await askVercel(context, connection => findDeployment(connection, { ...commit, since }), pace)
    : null
  if (existing?.state === 'READY') return finishBuild(context, vercel, existing, 'already built')

  const isBuilding = existing && !hasEnded(existing)
  if (isBuilding) add(`Following ${existing.id}: Vercel is already building this commit.`)
  const deployment = isBuilding ? existing : await create(context, commit, vercel.project, existing?.id, pace)
  await keepDeployment(context, vercel, deployment)
  add(`Deployment ${deployment.id} · https://${deployment.url}`, 'ok')
  if (deployment.inspectorUrl) add(`On Vercel: ${deployment.inspectorUrl}`, 'dim')
  return follow(context, vercel, deployment, pace)
}

/** The deployment that the plan names. Null: it names none, or Vercel no longer has it. */
export async function plannedDeployment(context: StepContext, pace: Pace): Promise<VercelDeployment | null> {
  const id = context.plan.vercel?.deploymentId
  return id ? askVercel(context, vercel => getDeployment(vercel, id), pace) : null
}

/**
 * For questions whose answer only saves work: null when Vercel refuses one. Throws without a connection or a permission, since
 * nothing could be built either.
 */
const askVercel = <T>(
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

async function keepDeployment(
  context: StepContext,
  vercel: VercelPlan,
  deployment: VercelDeployment,
): Promise<void> {
  vercel.deploymentId = deployment.id
  if (deployment.url) vercel.url = deployment.url
  if (deployment.inspectorUrl !== null) vercel.inspectorUrl = deployment.inspectorUrl
  await context.savePlan()
}

/** The result of the step for a build that is ready. */
export async function finishBuild(
  context: StepContext,
  vercel: VercelPlan,
  deployment: VercelDeployment,
  how: 'already built' | 'kept for the rollback' | 'ready',
): Promise<StepResult> {
  const { id, url } = deployment
  await keepDeployment(context, vercel, deployment)
  context.add(how === 'ready' ? `Ready: https://${url}` : `Reusing ${id} (https://${url}): ${how}.`, 'ok')
  return {
    detail: `${id} · ${url} · ${how}`,
    fact: { kind: 'container', value: url, tone: 'default' },
    used: true,
  }
}

/** Sends the commit's files to Vercel, and has them built. */
async function create(
  context: StepContext,
  commit: Commit,
  /** The name of Vercel's project. */
  name: string,
  /** The id of an earlier deployment of the commit, which has failed. */
  failedId: string | undefined,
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

  const sentFiles = new Map<string, SentFile>()
  let requestTime: number | null = null
  /** The deployment that an earlier try has made, whose answer got lost. */
  const findMade = async (vercel: Vercel) => {
    if (!requestTime) return null
    // A minute earlier, since Vercel's clock may be behind this computer's.
    const newest = await findDeployment(vercel, { ...commit, since: requestTime - MINUTE_MS })
    return newest && newest.id !== failedId ? newest : null
  }
  return onVercel(
    context,
    async vercel => {
      const made = await findMade(vercel)
      if (made) return made

      await uploadFiles(vercel, files, sentFiles, (count, total) =>
        activity(`Uploading to Vercel (${count}/${total})…`),
      )
      add(`Uploaded ${counted(sentFiles.size, 'distinct file')}.`, 'ok')

      activity('Creating the deployment…')
      requestTime = Date.now()
      const request = {
        project: { id: projectId, name },
        target,
        files: files.map(({ path, id }) => ({ file: path, ...sentFiles.get(id)! })),
        product: project,
        deployment,
        git: { sha, ref: project.facts.branch || 'main', message: subject, remoteUrl },
      }
      return createDeployment(vercel, request).catch(async error => {
        const namesNone = error instanceof VercelError && error.code === NO_DEPLOYMENT
        const unnamed = namesNone && (await findMade(vercel))
        if (!unnamed) throw error
        const text = `Vercel’s answer didn’t name the deployment: found ${unnamed.id}, the one it made of this commit.`
        add(text, 'warn')
        return unnamed
      })
    },
    pace,
  )
}

/** Waits for the end of the build, and throws unless it succeeds. */
async function follow(
  context: StepContext,
  vercel: VercelPlan,
  { id }: VercelDeployment,
  pace: Pace,
): Promise<StepResult> {
  const { signal, add, activity } = context
  const followed: Followed = { lastLineAt: null, state: null }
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
  if (built.state === 'READY') return finishBuild(context, vercel, built, 'ready')
  throw buildFailure(built, built.inspectorUrl ?? vercel.inspectorUrl, errors)
}

/** `link` is the page of the build on Vercel, and `errors` are the lines that it has printed as errors. */
function buildFailure(
  { state, error }: VercelDeployment,
  link: string | null,
  errors: readonly string[],
): StepError {
  // Vercel has done its part, so it doesn't count as a broken tool.
  const noTool = { toolId: null }
  if (state === 'CANCELED') {
    const cause = 'Someone canceled it in Vercel’s dashboard: deploy again.'
    return new StepError('The build was canceled on Vercel.', [cause], noTool)
  }
  if (state === 'BLOCKED') {
    const place = link ? `: ${link}` : '.'
    const cause = `Vercel builds only for members of the team and within its limits: what to do is told there${place}`
    const reason = error ? `: ${error.replace(/\.$/, '')}` : ''
    return new StepError(`Vercel has blocked the deployment${reason}.`, [cause], noTool)
  }
  const reason = error ? `: ${error}` : ''
  const place = link ? `: ${link}` : ''
  return new StepError(
    `The build on Vercel failed${reason}.`,
    [...errors.slice(-2), `The whole build log is on Vercel${place}.`],
    noTool,
  )
}
