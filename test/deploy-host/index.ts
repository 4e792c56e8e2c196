// The host that deployments are tested on: a real Docker engine behind a real ssh server, both on this machine.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, describe, test } from 'vitest'
import { importNode, startEngine, type TestEngine } from './engine'
import { startSshServer, type TestSshServer } from './ssh-server'

export { addHelloWorld, importNode, startEngine, type TestEngine } from './engine'
export { freePort, startSshServer, type TestSshServer } from './ssh-server'

/** Whole deployments, also on a machine that has other work. */
const PATIENCE_MS = 600_000

export interface DeployHost extends TestSshServer {
  /** The engine has the image node:22-slim, and no registry. */
  engine: TestEngine
}

/** For the top of a test file: what is described is skipped where the machine can't run a host. */
export async function describeOnHost(name: string, tests: (host: DeployHost) => void): Promise<void> {
  const host = await startDeployHost()
  if (host) describe(name, { timeout: PATIENCE_MS }, () => tests(host))
  else test.skip(name)
}

/** For the top of a test file, with which the host ends. Null where the machine can't run one. */
export async function startDeployHost(): Promise<DeployHost | null> {
  let engine: TestEngine | undefined
  try {
    engine = await startEngine()
    const { stop: stopEngine } = engine
    importNode(engine)

    const folder = join(engine.folder, 'ssh')
    mkdirSync(folder)
    const { PATH = '', DOCKER_HOST = '', DOCKER_CONFIG = '' } = engine.env
    const server = await startSshServer(folder, { PATH, DOCKER_HOST, DOCKER_CONFIG })

    const stop = async () => {
      await server.stop()
      await stopEngine()
    }
    afterAll(stop, PATIENCE_MS)
    return { ...server, engine, stop }
  } catch (error) {
    await engine?.stop()
    console.warn(
      `Deployments to a host are not tested here. ${error instanceof Error ? error.message : error}`,
    )
    return null
  }
}
