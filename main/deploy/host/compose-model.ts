// The compose file of the commit that is deployed.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type ComposeModel, resolveCompose } from '../compose/model'
import { StepError } from '../steps/errors'
import type { ComposePlan, StepContext } from '../steps/records'
import { dockerProgram } from './images'

export async function composeModel(
  context: StepContext,
  { file, service }: ComposePlan,
  folder: string,
): Promise<ComposeModel> {
  const { plan, env, signal, add } = context
  const docker = await dockerProgram(context)
  if (!existsSync(join(folder, file))) {
    throw new StepError(`There’s no ${file} in ${plan.version}.`, [
      'Set the compose file in the environment setup, or deploy with the Dockerfile.',
    ])
  }
  add(`docker compose -f ${file} config --no-interpolate`, 'cmd')
  const model = await resolveCompose(docker, folder, file, env, signal)
  if (model.services[service]) return model
  throw new StepError(`There’s no “${service}” service in ${file} at ${plan.version}.`, [
    'Pick the service the test address routes to again (environment setup).',
  ])
}

/** What the services that build become, by their names. The one that the address leads to has the product's own name. */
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
