// Describes by names and digests what a release was started with. A later release, on any computer, can tell by it what has changed, but
// nobody can read a variable's value out of it.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { slowDigest } from '../../../deploy/steps/slow-digest'
import type { Applied, ProductionConfig } from '../records'

type Values = Readonly<Record<string, string>>

/** A short digest of variables and extra hosts. Their order makes no difference. */
export function runtimeFingerprint(env: Values, extraHosts: readonly string[] = []): string {
  const variables = Object.keys(env)
    .sort()
    .map(name => `${name}=${env[name]}`)
  return slowDigest([variables, [...extraHosts].sort()]).slice(0, 16)
}

/** The published ports, each as "3000:24000" with the container's port first. `hostPort` counts only when the setup has no fixed ports. */
export const mappingOf = (
  { ports, containerPort }: Pick<ProductionConfig, 'ports' | 'containerPort'>,
  hostPort: number,
): string =>
  (ports.length ? ports : [{ container: containerPort, host: hostPort }])
    .map(({ container, host }) => `${container}:${host}`)
    .join(',')

/** What a release's entry keeps of its setup once the version answers. `hostPort` is null when none is published. */
export const appliedOf = (
  { env, extraHosts = [], ports = [], containerPort }: DeploySetup,
  hostPort: number | null,
): Applied => ({
  env: runtimeFingerprint(env),
  names: Object.keys(env),
  extraHosts: [...extraHosts],
  mapping:
    hostPort === null ? null : mappingOf({ ports: [...ports], containerPort: containerPort ?? 0 }, hostPort),
})
