// Reads on the test host what may explain a failed step. The application runs these fixed commands itself, since the agent may
// run none.

import type { SshHost } from '../../../../../common/connections'
import { hostLabel } from '../../../../connectors/ssh/host'
import { ssh, sshFailed } from '../../../../connectors/ssh/run'
import { type Env, OS } from '../../../../core/platform'
import { shellQuoted } from '../../../../core/process'
import type { DeployStepKey } from '../../../../deploy/records'
import type { DeployPlan } from '../../../../deploy/steps/records'
import type { FailedDeployment } from '../failure'

/**
 * The limit for one command, not for the whole reading: the six sections of start_container may
 * take three minutes together.
 */
const READ_MS = 30_000

/** A part of the text for the agent: a command, with what it prints. */
interface Section {
  title: string
  command: string
}

type Planned = Pick<DeployPlan, 'container' | 'image' | 'hostPort' | 'containerPort'>

/**
 * start_container stands in both lists: it can fail because of the image or Docker itself, and
 * also because of what the container does.
 */
const DOCKER_STEPS: DeployStepKey[] = ['build_image', 'push', 'start_container']
const CONTAINER_STEPS: DeployStepKey[] = ['start_container', 'smoke_test']

/**
 * Decides by step what is worth reading. With a host port, build_image gives one section,
 * smoke_test five and start_container six; without one, the last two lose their two port sections.
 * A step in neither list gives an empty array, which readHost takes as nothing to read.
 */
function hostSections(key: DeployStepKey, plan: Planned, smokePaths: readonly string[] = ['/']): Section[] {
  return [
    ...(DOCKER_STEPS.includes(key) ? [dockerSection(plan)] : []),
    ...(CONTAINER_STEPS.includes(key) ? containerSections(plan) : []),
    ...(CONTAINER_STEPS.includes(key) && plan.hostPort
      ? portSections(plan.hostPort, plan.containerPort, smokePaths)
      : []),
  ]
}

function dockerSection({ image }: Planned): Section {
  // Cuts off the tag, so that all tags of the image are listed, earlier versions included.
  // 'shop:a1b2c3d' becomes 'shop', while the port in 'registry:5000/shop' stays, because the
  // pattern can't reach across a slash.
  const name = image.replace(/:[^:/]*$/, '')
  // The semicolons let each command run even if the one before it failed, so the exit code is that
  // of the last. The backslash before ${root:-/} leaves it to the remote shell, which falls back
  // to / when Docker doesn't tell its folder. `tail` drops the header of df.
  return {
    title: 'Docker on the test host',
    command: [
      `docker info --format 'Docker {{.ServerVersion}} · {{.OSType}}/{{.Architecture}} · {{.NCPU}} CPUs · {{.MemTotal}} bytes memory'`,
      `root=$(docker info --format '{{.DockerRootDir}}'); { df -h "\${root:-/}" 2>/dev/null || df -h /; } | tail -n 1`,
      `docker image ls --format '{{.Repository}}:{{.Tag}} {{.ID}} {{.Size}} created {{.CreatedSince}}' ${shellQuoted(name)}`,
    ].join('; '),
  }
}

/** A template for `docker inspect`, which prints one setting a line. */
const CONFIG = [
  'image={{.Config.Image}}',
  'entrypoint={{json .Config.Entrypoint}}',
  'cmd={{json .Config.Cmd}}',
  'workdir={{.Config.WorkingDir}}',
  'user={{.Config.User}}',
  'exposed={{json .Config.ExposedPorts}}',
  'healthcheck={{json .Config.Healthcheck}}',
  'ports={{json .HostConfig.PortBindings}}',
  'restarts={{.RestartCount}}',
].join('{{println}}')

/**
 * Inspect and logs work on a stopped container too, so one that crashed can still be read. The
 * logs' error stream is merged on the host, as programs often write their errors there.
 */
function containerSections({ container }: Planned): Section[] {
  const name = shellQuoted(container)
  return [
    {
      title: 'Container state (docker inspect .State, with the health-check log)',
      command: `docker inspect --format '{{json .State}}' ${name}`,
    },
    { title: 'Container config', command: `docker inspect --format '${CONFIG}' ${name}` },
    {
      title: 'Container logs (last 200 lines)',
      command: `docker logs --tail 200 --timestamps ${name} 2>&1`,
    },
  ]
}

function portSections(hostPort: number, containerPort: number, smokePaths: readonly string[]): Section[] {
  // Each path is quoted by itself and becomes one word of the shell's loop: '/' and '/a b' give
  // two rounds, not three.
  const paths = smokePaths.map(path => shellQuoted(path)).join(' ')
  // The port is filled in here, but $path is left for the remote shell, which sets it anew in each
  // round. The double quotes keep a path with spaces in one piece.
  const url = `"http://127.0.0.1:${hostPort}$path"`
  // wget stands in on hosts without curl. curl follows no redirects here, so a path that redirects
  // shows its own 3xx code. In the second section, the space after the port in the grep keeps 3000
  // from matching 30001.
  return [
    {
      title: `HTTP from the test host (127.0.0.1:${hostPort} → container port ${containerPort})`,
      command: [
        `for path in ${paths}; do printf 'GET %s → ' "$path"`,
        `if command -v curl >/dev/null; then curl -s -o /dev/null -m 5 -w '%{http_code}\\n' ${url}`,
        `elif command -v wget >/dev/null; then wget -S -t 1 -T 5 -O /dev/null ${url} 2>&1 | grep -m 1 HTTP/ || echo 'no answer'`,
        `else echo 'neither curl nor wget'; fi; done`,
      ].join('; '),
    },
    {
      title: 'Who listens on the host port',
      command: `{ ss -ltn 2>/dev/null || netstat -ltn 2>/dev/null; } | grep ':${hostPort} ' || echo 'nothing listens on ${hostPort}'`,
    },
  ]
}

interface HostAccess {
  host: SshHost | null
  env: Env
  signal: AbortSignal
  say(activity: string): void
}

/** A text for the agent, with the output of all commands, or why none was run. Never throws: failures stand in the text, too. */
export async function readHost(
  { route, plan, step, setup }: FailedDeployment,
  { host, env, signal, say }: HostAccess,
): Promise<string> {
  // These two routes are settled before anything else, as they have no test host to read, whatever
  // the step or plan.
  if (route === 'vercel') {
    return 'This deployment ships to Vercel: there’s no test host. Vercel builds and serves it; the step’s log has its build output.\n'
  }
  if (route === 'github_actions') {
    return 'This deployment ships through GitHub Actions: there’s no test host. The workflow run’s log on GitHub has the build output.\n'
  }
  // Without a plan, neither container nor port is known, so there is nothing to ask for. Missing
  // smoke paths arrive as undefined, which brings in the default of '/'.
  const sections = plan ? hostSections(step.key, plan, setup?.smokePaths) : []
  if (!sections.length) {
    return 'Plovin reads nothing on the test host for this step: the step’s log has what happened.\n'
  }
  // Comes after the check for sections, so a missing host is only reported for a step that would
  // have needed it.
  if (!host) {
    return `The test host isn’t set up on ${OS.thisDevice} (Integrations → Docker → remote host): nothing was read on it.\n`
  }

  const text = [
    `# Test host: ${plan?.host || hostLabel(host)}`,
    `# Read by Plovin after the failure, ${new Date().toISOString()}`,
    '',
  ]
  for (const { title, command } of sections) {
    // A stop ends the loop with what has been read so far instead of throwing; investigate checks
    // the signal right after this returns.
    if (signal.aborted) break
    say(`Reading the test host: ${title.toLowerCase()}…`)
    // Private: the output may have the product's secrets, so none of it gets into the diagnostics log.
    const result = await ssh(host, command, env, { timeoutMs: READ_MS, signal, isPrivate: true })
    const output = [result.stdout, result.stderr].map(part => part.trimEnd()).filter(Boolean)
    text.push(`## ${title}`, `$ ${command}`)
    // Keeps a broken connection or a timeout apart from a command that ran and failed. The latter
    // is a finding, shown below with its output and exit code. Either way the loop goes on to the
    // next section.
    if (sshFailed(result) || result.timedOut) {
      text.push(`(ssh failed: ${result.stderr.trim() || 'no answer'})`)
    } else {
      text.push(output.join('\n') || '(no output)')
      if (result.code !== 0) text.push(`(exit ${result.code})`)
    }
    text.push('')
  }
  return text.join('\n')
}
