// The compose file of the commit that is deployed.

import { join } from 'node:path'
import { checkIncluded } from '../compose/bounds'
import { type ComposeModel, resolveCompose, withValues } from '../compose/model'
import { defaultEnvFile, realPathInside } from '../compose/repository-files'
import { composeEnvText } from '../compose/variables'
import { StepError } from '../steps/errors'
import type { ComposePlan, StepContext } from '../steps/records'
import { dockerProgram } from './images'

/** Reads it from `folder`, which has the commit's files. Throws when it can't be deployed. */
export async function composeModel(
  context: StepContext,
  { file, service }: ComposePlan,
  folder: string,
): Promise<ComposeModel> {
  const { plan, setup, env, signal, add } = context
  const docker = await dockerProgram(context)
  if (realPathInside(folder, join(folder, file)) === null) {
    throw new StepError(`There’s no ${file} in ${plan.version}.`, [
      'Set the compose file in the environment setup, or deploy with the Dockerfile.',
    ])
  }

  add(`docker compose -f ${file} config --no-interpolate`, 'cmd')
  await checkIncluded(folder, file)
  const withoutValues = await resolveCompose(docker, folder, file, env, signal)
  const defaults = defaultEnvFile(folder, file)
  // The repository's own file is read where it is. The setup's variables are in no file yet.
  const variableSources = {
    defaults: defaults && join(folder, defaults),
    variables: composeEnvText(setup?.env ?? {}),
  }
  const model = await withValues(withoutValues, docker, folder, file, env, variableSources, signal)

  if (model.services[service]) return model
  throw new StepError(`There’s no “${service}” service in ${file} at ${plan.version}.`, [
    'Pick the service the test address routes to again (environment setup).',
  ])
}

/**
 * The names of the images to build, by their services: "acme/shop:1a2b3c4" for the one that the address leads to (`routed`), and
 * "acme/shop-worker:1a2b3c4" for another.
 */
export const builtImages = (
  { services }: ComposeModel,
  routed: string,
  name: string,
  version: string,
): Record<string, string> =>
  Object.fromEntries(
    Object.entries(services)
      .filter(([, { build }]) => build)
      .map(([service]) => [
        service,
        `${name}${service === routed ? '' : `-${imagePart(service)}`}:${version}`,
      ]),
  )

const imagePart = (service: string): string =>
  service
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-+|-+$/g, '')
