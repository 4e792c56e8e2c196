// The first step of a release: makes sure that the host has the version's image. An image that was built from the repository has been there
// since its test, and can't be had from anywhere else. Any other is pulled from its registry.

import { stageCalled } from '../../../../../common/stage-kinds'
import { HOST_ENGINE_IS_OFF } from '../../../../connectors'
import { shellQuoted } from '../../../../core/process'
import { onHost } from '../../../../deploy/host/on-host'
import { imageToRun, isBuilt } from '../../../../deploy/host/passed'
import { dockerProblem } from '../../../../deploy/host/transfer-image'
import { StepError } from '../../../../deploy/steps/errors'
import type { StepResult } from '../../../../deploy/steps/records'
import { lineLevel, tail } from '../../../../deploy/steps/text'
import type { ReleaseContext } from '../records'

const PULL_MS = 600_000

export async function findImage(context: ReleaseContext): Promise<StepResult> {
  const { plan, mode, add } = context
  const isRollback = mode === 'rollback'
  const name = imageToRun(context)
  const inspectImage = `docker image inspect --format '{{.Id}}' ${shellQuoted(name)}`
  // For a rollback, the container of that time is enough.
  const inspectContainer = `docker container inspect --format '{{.Image}}' ${shellQuoted(plan.container)}`
  const inspected = await onHost(
    context,
    isRollback ? `${inspectImage} || ${inspectContainer}` : inspectImage,
  )
  if (inspected.code === 0) {
    // "sha256:1a2b3c4d5e6f…" is shown as Docker's own lists have it: "1a2b3c4d5e6f".
    const shortId = inspected.stdout.trim().slice(7, 19)
    add(`${plan.image} is on ${plan.host} (${shortId}).`, 'ok')
    return {
      detail: `${plan.image} on ${plan.host}${isRollback ? ' (kept for the rollback)' : ''}`,
      // Docker has answered, which counts as a sign that it works.
      used: true,
    }
  }
  if (HOST_ENGINE_IS_OFF.test(inspected.stderr)) {
    throw new StepError(
      'Docker isn’t responding on the host.',
      ['The Docker daemon on the host is stopped or restarting.'],
      { toolId: 'docker' },
    )
  }
  const problem = dockerProblem(inspected.stderr, context)
  if (problem) throw problem
  if (isBuilt(plan)) throw missingImage(context, ': it was removed there.')

  add(`${plan.image} isn’t on ${plan.host}: pulling it from its registry.`)
  const pulled = await onHost(context, `docker pull ${shellQuoted(plan.image)}`, {
    timeoutMs: PULL_MS,
    onShown: (_, line) => line.trim() && add(line, lineLevel(line)),
  })
  if (pulled.code !== 0) {
    const why = tail(pulled.stderr, 1) || `exit ${pulled.code}`
    throw missingImage(
      context,
      ` and couldn’t be pulled: ${why}`,
      'Push the image to a registry the host can pull from.',
    )
  }
  return { detail: `${plan.image} pulled on ${plan.host}`, used: true }
}

/** `why` ends the sentence "acme/shop:1a2b3c4 isn’t on the host…". */
const missingImage = ({ plan, mode, project }: ReleaseContext, why: string, ...causes: string[]): StepError =>
  new StepError(`${plan.image} isn’t on ${plan.host}${why}`, [
    mode === 'rollback'
      ? 'The release’s image was removed from the host: it can’t be rolled back to.'
      : `Deploy to test (${stageCalled(project.stages, 'deploy_test')}) again: it builds the image on the host.`,
    ...causes,
  ])
