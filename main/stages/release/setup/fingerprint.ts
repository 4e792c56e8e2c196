// What a release was started with, by names and digests: by it a later one tells what has changed, on any computer. No value can
// be read out of it.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { slowDigest } from '../../../deploy/steps/slow-digest'
import type { Applied, ProductionConfig } from '../records'

type Values = Readonly<Record<string, string>>

/** Short, and the same for the same variables and extra hosts in any order. */
export function runtimeFingerprint(env: Values, extraHosts: readonly string[] = []): string {
  const variables = Object.keys(env)
    .sort()
    .map(name => `${name}=${env[name]}`)
  return slowDigest([variables, [...extraHosts].sort()]).slice(0, 16)
}

/** "3000:24000", or each of the fixed ones. The container's port comes first. */
export const mappingOf = (
  { ports, containerPort }: Pick<ProductionConfig, 'ports' | 'containerPort'>,
  hostPort: number,
): string =>
  (ports.length ? ports : [{ container: containerPort, host: hostPort }])
    .map(({ container, host }) => `${container}:${host}`)
    .join(',')

/** For the release's entry, once its version answers. `hostPort`: null where none is published. */
export const appliedBy = (
  { env, extraHosts = [], ports = [], containerPort }: DeploySetup,
  hostPort: number | null,
): Applied => ({
  env: runtimeFingerprint(env),
  names: Object.keys(env),
  extraHosts: [...extraHosts],
  mapping:
    hostPort === null ? null : mappingOf({ ports: [...ports], containerPort: containerPort ?? 0 }, hostPort),
})
