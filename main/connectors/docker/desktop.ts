// Finds and starts the desktop application that brings Docker's engine along: Docker Desktop or OrbStack.

import { existsSync } from 'node:fs'
import { posix } from 'node:path'
import type { ConnectorApp, DockerEngine } from '../../../common/connections'
import { dockerDesktopPath, orbStackPath } from '../../core/apps'
import { config } from '../../core/config'
import { type Env, OS, thisMachine } from '../../core/platform'
import { run, which } from '../../core/process'
import { launchApp, type Outcome } from '../../integrations'

const DOWNLOAD = 'https://www.docker.com/products/docker-desktop/'
const BUNDLE = 'com.docker.docker'
const START_MS = 30_000
const OPEN_MS = 15_000

/** The path of an application. Null when it isn't there, or the configuration leaves out the system's own folders. */
const ifInstalled = (path: string | null): string | null =>
  path && config().systemApps && existsSync(path) ? path : null

export function dockerApp({ cli, running, version }: DockerEngine): ConnectorApp {
  // Docker Desktop adds the docker command only when it first starts.
  const path = cli?.path ?? ifInstalled(dockerDesktopPath(thisMachine()))
  return {
    name: 'Docker',
    installed: path !== null,
    version,
    path,
    running,
    account: null,
    document: null,
    downloadUrl: DOWNLOAD,
  }
}

/** Starts the engine, but doesn't wait until it answers. */
export async function openEngine(env: Env): Promise<Outcome> {
  const starting = { ok: true, message: 'Starting Docker…' }
  const desktop = ifInstalled(dockerDesktopPath(thisMachine()))
  const docker = desktop && (await which('docker', env))
  if (docker) {
    const args = ['desktop', 'start', '--detach']
    const { code } = await run(docker, args, { env, timeoutMs: START_MS, windowsHide: true })
    if (code === 0) return starting
  }
  if (desktop) {
    const path = OS.family === 'linux' ? posix.join(desktop, 'bin/docker-desktop') : desktop
    const { code } = await launchApp({ bundleId: BUNDLE, path }, { timeoutMs: OPEN_MS })
    if (code === 0) return starting
  }
  const orbStack = ifInstalled(orbStackPath(thisMachine()))
  if (orbStack) {
    const { code } = await launchApp({ path: orbStack }, { timeoutMs: OPEN_MS })
    if (code === 0) return starting
  }
  return {
    ok: false,
    message: 'Couldn’t start Docker Desktop. Start your Docker engine, then check again.',
  }
}
