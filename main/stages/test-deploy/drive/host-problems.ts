// Failures that come from the test host or an integration. No change of the code mends them: the user has to.

import { OS } from '../../../core/platform'
import { MAKES_ROOM } from '../../../deploy/host/transfer-image'
import type { StepCode } from '../../../deploy/steps/errors'

interface HostProblem {
  code: StepCode
  /** Matches what Docker or ssh prints into the step's log, for failures that came without this code. */
  logPattern?: RegExp
  title: string
  /** What the user must do. */
  ask: string
  /** The problem may also be the cause where a hosting service runs the product. */
  hosted?: boolean
}

/** When several match, the first one counts. */
const HOST_PROBLEMS: readonly HostProblem[] = [
  {
    code: 'no_local_docker',
    title: `Docker doesn’t work on ${OS.thisDevice}`,
    ask: 'Install it or start it (Integrations → Docker), then retry.',
  },
  {
    code: 'no_compose',
    title: 'Docker Compose isn’t installed on the test host',
    ask: 'Install the Docker Compose plugin on the test host (the docker-compose-plugin package), then retry.',
  },
  {
    code: 'no_docker',
    title: 'Docker isn’t installed on the test host',
    ask: 'Install Docker Engine on the test host, then retry.',
  },
  {
    code: 'docker_denied',
    logPattern: /permission denied.*docker\.sock/,
    title: 'The SSH user can’t use Docker on the test host',
    ask: 'Add the SSH user to the docker group on the host (then log in again), then retry.',
  },
  {
    code: 'disk_full',
    logPattern: /No space left on device/,
    title: 'The test host is out of disk space',
    ask: `Free space on the host (${MAKES_ROOM}), then retry.`,
  },
  {
    code: 'no_ssh',
    logPattern:
      /[Pp]ermission denied \((?:publickey|authentication)|Host key verification failed|Could not resolve hostname|ssh: connect to |Operation timed out|Connection timed out during banner/,
    title: 'Plovin can’t reach the test host over SSH',
    ask: 'Check Integrations → Docker → remote host (address, user, key), then retry.',
  },
  {
    code: 'proxy_login',
    title: 'Nginx Proxy Manager’s login doesn’t work',
    ask: 'Save the login again in Integrations → Nginx Proxy Manager, then retry.',
  },
  {
    code: 'dns_account',
    title: 'Cloudflare can’t manage this name',
    ask: 'Authorize the Cloudflare account that has the domain (Integrations → Cloudflare), then retry.',
    hosted: true,
  },
]

/**
 * The host problem behind a failed step, by its code and the last lines of its log. Null: it is something else. `isHosted`: the
 * product runs at a hosting service, and not on the test host.
 */
export function hostProblem(
  { code, lines }: { code?: StepCode | null; lines: readonly string[] },
  { isHosted }: { isHosted: boolean },
): HostProblem | null {
  const log = lines.join('\n')
  const candidates = HOST_PROBLEMS.filter(problem => problem.hosted || !isHosted)
  return candidates.find(problem => problem.code === code || problem.logPattern?.test(log)) ?? null
}
