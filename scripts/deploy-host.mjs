// Finds what deployments are tested on: a Docker engine and an ssh server, which only root on Linux can start.

import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export const DEPLOY_HOST_PACKAGES = ['docker.io', 'openssh-server', 'iproute2']

/** Debian's own programs go before any others. Servers are in the sbin folders, which many search paths leave out. */
const SEARCHED_FOLDERS = ['/usr/bin', '/usr/sbin', '/sbin', ...(process.env.PATH ?? '').split(delimiter)]

const findProgram = name =>
  SEARCHED_FOLDERS.filter(Boolean)
    .map(folder => join(folder, name))
    .find(existsSync)

/**
 * The paths of the programs that a host for deployments is made of, or null where one is missing or can't be started.
 * @returns {{ docker: string, dockerd: string, sshd: string, ip: string } | null}
 */
export function findDeployHost() {
  if (process.platform !== 'linux' || process.getuid() !== 0) return null
  const docker = findProgram('docker')
  const dockerd = findProgram('dockerd')
  const sshd = findProgram('sshd')
  const ip = findProgram('ip')
  return docker && dockerd && sshd && ip ? { docker, dockerd, sshd, ip } : null
}
