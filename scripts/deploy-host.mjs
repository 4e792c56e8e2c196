// Finds what deployments are tested on: a Docker engine and an ssh server, which only root on Linux can start.

import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export const DEPLOY_HOST_PACKAGES = ['docker.io', 'openssh-server', 'iproute2']

/** Debian's own before any other, and its servers, which are outside of many search paths. */
const folders = ['/usr/bin', '/usr/sbin', '/sbin', ...(process.env.PATH ?? '').split(delimiter)]

const find = name =>
  folders.map(folder => folder && join(folder, name)).find(path => path && existsSync(path))

/**
 * Their paths, or null where one is missing or can't be started.
 * @returns {{ docker: string, dockerd: string, sshd: string, ip: string } | null}
 */
export function findDeployHost() {
  if (process.platform !== 'linux' || process.getuid() !== 0) return null
  const [docker, dockerd, sshd, ip] = ['docker', 'dockerd', 'sshd', 'ip'].map(find)
  return docker && dockerd && sshd && ip ? { docker, dockerd, sshd, ip } : null
}
