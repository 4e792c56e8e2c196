// A Docker engine of a test's own: nothing of it is left when the test has ended, however that was.

import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { findCompose } from '../../scripts/compose.mjs'
import { findDeployHost } from '../../scripts/deploy-host.mjs'

export interface TestEngine {
  /** The engine's own folder, removed with it. */
  folder: string
  /** This process's environment, but `docker` is the one of this engine. */
  env: Record<string, string>
  /** Runs a docker command and answers what it prints. */
  docker(...args: string[]): string
  stop(): Promise<void>
}

/** Each engine has a part of 198.18.0.0/15, which is no real network's: the bridge's name holds it. */
const NETWORKS = 64

/** How long an engine may take to start. */
const STARTED_MS = 30_000

/**
 * Ends the engine, with all that runs on it, as soon as its own input ends: that is also when the test was killed.
 * Called with the folder, the bridge, docker, ip, and the command that starts the engine.
 */
const KEEPER = `
folder=$1 bridge=$2 docker=$3 ip=$4; shift 4
{ "$@" >"$folder/log" 2>&1; echo ended; } &
cat >/dev/null
"$docker" ps -aq | xargs -r "$docker" rm -f >/dev/null
# An engine that ends leaves its networks to the machine, and the next one finds their addresses taken.
"$docker" network prune -f >/dev/null
kill "$(cat "$folder/pid")"
wait
"$ip" link delete "$bridge"
rm -rf "$folder"
`

/** The network as the beginning of its addresses: `198.18.8`, which has 8 networks of 256 addresses. */
function makeBridge(ip: string): { bridge: string; network: string } {
  const runIp = (...args: string[]) => execFileSync(ip, args, { stdio: ['ignore', 'ignore', 'pipe'] })
  const first = Math.floor(Math.random() * NETWORKS)
  let problem: unknown
  for (let attempt = 0; attempt < NETWORKS; attempt++) {
    const part = (first + attempt) % NETWORKS
    const bridge = `plovin-test${part}`
    const network = `198.${18 + (part >> 5)}.${(part % 32) * 8}`
    try {
      runIp('link', 'add', 'name', bridge, 'type', 'bridge')
    } catch (error) {
      // Another test has it, or this machine lets nobody make one.
      problem = error
      continue
    }
    runIp('address', 'add', `${network}.1/24`, 'dev', bridge)
    runIp('link', 'set', bridge, 'up')
    return { bridge, network }
  }
  throw problem
}

/** Rejects where the machine doesn't let it run. */
export async function startEngine(): Promise<TestEngine> {
  const programs = findDeployHost()
  if (!programs) throw new Error('It takes Docker, an ssh server, and root on Linux.')
  const { bridge, network } = makeBridge(programs.ip)
  // A short path: the engine makes sockets deep below it.
  const folder = mkdtempSync(join(tmpdir(), 'dk-'))
  const bin = join(folder, 'bin')
  mkdirSync(bin)
  symlinkSync(programs.docker, join(bin, 'docker'))

  const env = {
    ...(process.env as Record<string, string>),
    PATH: `${bin}:/usr/sbin:/usr/bin:/sbin:/bin:${dirname(process.execPath)}`,
    DOCKER_HOST: `unix://${folder}/socket`,
    // The user's own folder may name a registry's login or another engine.
    DOCKER_CONFIG: join(folder, 'config'),
  }

  const compose = findCompose()
  if (compose) {
    mkdirSync(join(env.DOCKER_CONFIG, 'cli-plugins'), { recursive: true })
    symlinkSync(compose, join(env.DOCKER_CONFIG, 'cli-plugins', 'docker-compose'))
  }

  const settings = {
    'data-root': join(folder, 'data'),
    'exec-root': join(folder, 'run'),
    pidfile: join(folder, 'pid'),
    host: env.DOCKER_HOST,
    bridge,
    'default-address-pool': `base=${network}.0/21,size=24`,
    iptables: 'false',
    ip6tables: 'false',
  }
  const command = [programs.dockerd, ...Object.entries(settings).map(([name, value]) => `--${name}=${value}`)]

  const keeper = spawn('sh', ['-c', KEEPER, 'sh', folder, bridge, programs.docker, programs.ip, ...command], {
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
    detached: true,
  })
  const docker = (...args: string[]) =>
    execFileSync(programs.docker, args, { env, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim()

  const stop = async () => {
    if (keeper.exitCode !== null) return
    const ended = once(keeper, 'exit')
    keeper.stdin.end()
    await ended
  }

  let hasEnded = false
  keeper.stdout.once('data', () => {
    hasEnded = true
  })
  const latest = Date.now() + STARTED_MS
  for (;;) {
    try {
      docker('version')
      break
    } catch (error) {
      if (!hasEnded && Date.now() < latest) {
        await wait(100)
        continue
      }
      const log = execFileSync('tail', ['-n3', join(folder, 'log')], { encoding: 'utf8' })
      await stop()
      throw new Error(`The Docker engine didn't start: ${log || error}`)
    }
  }
  return { folder, env, docker, stop }
}

/** Makes the image `node:22-slim` from this machine's own Node.js, so that no registry is needed to build an application. */
export function importNode({ env, docker }: TestEngine): void {
  const sh = (script: string) =>
    execFileSync('sh', ['-ec', script, process.execPath], { env, encoding: 'utf8' })
  sh(`
    libraries=$(ldd "$0" /bin/sh | grep -o '/[^ ]*\\.so[^ ]*' | sort -u)
    tar -C / -chf - $(printf '%s\\n' "$0" /bin/sh $libraries | sed 's,^/,,') |
      docker import --change "ENV PATH=$(dirname "$0"):/usr/bin:/bin" - node:22-slim`)
  // Some machines let an engine start, and no container.
  docker('run', '--rm', 'node:22-slim', 'node', '--version')
}

/** Makes the image `hello-world`, which is how people try an engine, and which a registry would have. */
export function addHelloWorld({ env, folder }: TestEngine): void {
  const dockerfile = `FROM node:22-slim\nCMD ["node", "-p", "'Hello from Docker!'"]\n`
  execFileSync('docker', ['build', '-t', 'hello-world', '-'], {
    env,
    cwd: folder,
    input: dockerfile,
    stdio: 'pipe',
  })
}
