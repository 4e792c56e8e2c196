// Failures of the test host or of an integration: only the user can mend them, and no change of the code.

import { OS } from '../../../core/platform'

export interface HostProblem {
  pattern: RegExp
  title: string
  /** What the user must do. */
  ask: string
  /** It may also be the cause where a hosting service runs the product. */
  hosted?: boolean
}

/** The first that matches wins. */
const HOST_PROBLEMS: readonly HostProblem[] = [
  {
    pattern: new RegExp(`Docker(?: Compose)? isn’t (?:installed|running) on ${OS.thisDevice}`),
    title: `Docker doesn’t work on ${OS.thisDevice}`,
    ask: 'Install it or start it (Integrations → Docker), then retry.',
  },
  {
    pattern: /Docker Compose isn’t installed on|docker-compose-plugin/,
    title: 'Docker Compose isn’t installed on the test host',
    ask: 'Install the Docker Compose plugin on the test host (the docker-compose-plugin package), then retry.',
  },
  {
    pattern: /Docker isn’t installed on/,
    title: 'Docker isn’t installed on the test host',
    ask: 'Install Docker Engine on the test host, then retry.',
  },
  {
    pattern: /can’t use Docker on|permission denied.*docker\.sock/,
    title: 'The SSH user can’t use Docker on the test host',
    ask: 'Add the SSH user to the docker group on the host (then log in again), then retry.',
  },
  {
    pattern: /ran out of disk space|No space left on device/,
    title: 'The test host is out of disk space',
    ask: 'Free space on the host (docker system prune removes unused images), then retry.',
  },
  {
    // In ssh’s own words, and in those of this application.
    pattern:
      /[Pp]ermission denied \((?:publickey|authentication)|Host key verification failed|The host key of \S+ changed|Could not resolve hostname|ssh: (?:connect to|can’t resolve) |:\d+ didn’t answer in time|Operation timed out|Connection timed out during banner/,
    title: 'Plovin can’t reach the test host over SSH',
    ask: 'Check Integrations → Docker → remote host (address, user, key), then retry.',
  },
  {
    pattern: new RegExp(`Nginx Proxy Manager refused the saved login|isn’t set up on ${OS.thisDevice}`),
    title: 'Nginx Proxy Manager’s login doesn’t work',
    ask: 'Save the login again in Integrations → Nginx Proxy Manager, then retry.',
  },
  {
    pattern: /No Cloudflare zone for|Authorize Cloudflare again/,
    title: 'Cloudflare can’t manage this name',
    ask: 'Authorize the Cloudflare account that has the domain (Integrations → Cloudflare), then retry.',
    hosted: true,
  },
]

export const hostProblem = (text: string, isHosted: boolean): HostProblem | null =>
  HOST_PROBLEMS.find(({ pattern, hosted }) => (hosted || !isHosted) && pattern.test(text)) ?? null
