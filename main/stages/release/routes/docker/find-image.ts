// The first step: the host must have the version. What was built from the repository lies there since it has passed the test
// environment, and comes from nowhere else.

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
  const isBack = mode === 'rollback'
  const name = imageToRun(context)
  const image = `docker image inspect --format '{{.Id}}' ${shellQuoted(name)}`
  // A container that is still there needs no name of its image.
  const container = `docker container inspect --format '{{.Image}}' ${shellQuoted(plan.container)}`
  const found = await onHost(context, isBack ? `${image} || ${container}` : image)
  if (found.code === 0) {
    add(`${plan.image} is on ${plan.host} (${found.stdout.trim().slice(7, 19)}).`, 'ok')
    return { detail: `${plan.image} on ${plan.host}${isBack ? ' (kept for the rollback)' : ''}`, used: true }
  }
  if (HOST_ENGINE_IS_OFF.test(found.stderr)) {
    throw new StepError(
      'Docker isn’t responding on the host.',
      ['The Docker daemon on the host is stopped or restarting.'],
      { toolId: 'docker' },
    )
  }
  const problem = dockerProblem(found.stderr, context)
  if (problem) throw problem
  if (isBuilt(plan)) throw gone(context, ': it was removed there.')

  add(`${plan.image} isn’t on ${plan.host}: pulling it from its registry.`)
  const pulled = await onHost(context, `docker pull ${shellQuoted(plan.image)}`, {
    timeoutMs: PULL_MS,
    onShown: (_, line) => line.trim() && add(line, lineLevel(line)),
  })
  if (pulled.code !== 0) {
    const why = tail(pulled.stderr, 1) || `exit ${pulled.code}`
    throw gone(
      context,
      ` and couldn’t be pulled: ${why}`,
      'Push the image to a registry the host can pull from.',
    )
  }
  return { detail: `${plan.image} pulled on ${plan.host}`, used: true }
}

const gone = ({ plan, mode, project }: ReleaseContext, why: string, ...causes: string[]): StepError =>
  new StepError(`${plan.image} isn’t on ${plan.host}${why}`, [
    mode === 'rollback'
      ? 'The release’s image was removed from the host: it can’t be rolled back to.'
      : `Deploy to test (${stageCalled(project.stages, 'deploy_test')}) again: it builds the image on the host.`,
    ...causes,
  ])
