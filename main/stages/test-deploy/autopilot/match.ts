// Failures whose cause is known, and what helps.

import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import type { StepCode } from '../../../deploy/steps/errors'
import type { SetupInput } from '../../common/deploying/setup/records'
import { hostProblem } from '../drive/host-problems'
import { listeningPorts, localhostRefused, missingVariables } from './log-readers'

export interface Failure {
  step: DeployStepKey
  route: DeployRoute
  code: StepCode | null
  /** The status of the address's answer. */
  status: number | null
  error: string
  causes: readonly string[]
  /** The step's log. */
  lines: readonly string[]
  /** What the container has printed. */
  logs: string
  containerPort: number | null
  envKeys: readonly string[]
}

type Remedy =
  /** Only the user can do it. */
  | { kind: 'ask'; what: string }
  | { kind: 'rerun' }
  | { kind: 'tls' }
  /** Variables lead to these ports of the container itself. */
  | { kind: 'localhost'; ports: number[] }
  | { kind: 'variables'; values: Record<string, string>; ask: string[] }
  | { kind: 'setup'; patch: SetupInput }

export interface KnownFailure {
  rule: string
  title: string
  cause: string
  action: Remedy
  restartFrom: DeployStepKey
}

/** What `restartFrom` leaves out begins with the failed step. */
type Known = Omit<KnownFailure, 'rule' | 'restartFrom'> & Partial<Pick<KnownFailure, 'restartFrom'>>

interface Rule {
  rule: string
  /** Any, where there is none. */
  route?: DeployRoute
  steps?: readonly DeployStepKey[]
  code?: StepCode
  /** Null: it is something else. */
  look(failure: Failure): Known | null
}

export function match(failure: Failure): KnownFailure | null {
  const { route, code } = failure
  // Before the address was pointed to it, but it is what a smoke test finds.
  const step = code === 'unfit' ? 'smoke_test' : failure.step
  for (const { rule, look, ...only } of RULES) {
    if ((only.route && only.route !== route) || (only.steps && !only.steps.includes(step))) continue
    if (only.code && only.code !== code) continue
    const known = look(failure)
    if (known) return { rule, restartFrom: failure.step, ...known }
  }
  return null
}

const LAST_LINES = 30
const RUNNING: DeployStepKey[] = ['start_container', 'smoke_test']
const AT_VERCEL = 'Vercel needs a change only you can make.'

/** What a proxy answers as long as nothing behind it does. */
const NOBODY: readonly (number | null)[] = [502, 503, 504]
const isSilent = ({ code, status }: Failure) => code === 'silent' || NOBODY.includes(status)

const ask = (title: string, cause: string, what: string): Known => ({
  title,
  cause,
  action: { kind: 'ask', what },
})

/** The first that fits counts. */
const RULES: Rule[] = [
  {
    rule: 'local-browser',
    steps: ['smoke_test'],
    code: 'no_browser',
    look: () =>
      ask(
        'Playwright’s browser didn’t start',
        'The app answered the HTTP checks; Playwright, which renders the page, couldn’t open a browser.',
        'Install Chrome for Testing in Integrations → Playwright (Plovin’s own download didn’t work: check the internet connection), then retry the smoke test.',
      ),
  },
  {
    rule: 'host-setup',
    look({ code, lines, route }) {
      const problem = hostProblem({ code, lines: lines.slice(-LAST_LINES) }, route !== 'docker')
      const cause = 'The test host or an integration needs a change only you can make.'
      return problem && ask(problem.title, cause, problem.ask)
    },
  },
  // ── On Vercel ──
  {
    rule: 'vercel-grant',
    route: 'vercel',
    code: 'vercel_grant',
    look: () =>
      ask(
        'Vercel’s authorization doesn’t work',
        AT_VERCEL,
        'Authorize Vercel again in Integrations → Vercel, then retry.',
      ),
  },
  {
    rule: 'vercel-dashboard',
    route: 'vercel',
    code: 'vercel_action',
    look: ({ error, causes }) =>
      ask(
        'Vercel asks you to finish something in its dashboard',
        AT_VERCEL,
        causes[0] ?? `${error} Then retry.`,
      ),
  },
  {
    rule: 'vercel-tools',
    route: 'vercel',
    code: 'vercel_tools',
    look: () =>
      ask(
        'Vercel’s MCP server lacks the deploy tools',
        AT_VERCEL,
        'Run Test connection in Integrations → Vercel (it lists the tools the server offers), authorize again if they’re missing, then retry.',
      ),
  },
  {
    rule: 'vercel-forbidden',
    route: 'vercel',
    code: 'vercel_refused',
    look: () =>
      ask(
        'Vercel refused: the account can’t act on this team or project',
        AT_VERCEL,
        'Authorize Vercel with an account in the team (Integrations → Vercel), or pick another team in the environment setup, then retry.',
      ),
  },
  {
    rule: 'vercel-unread-answer',
    route: 'vercel',
    steps: ['vercel_deploy'],
    code: 'vercel_unread',
    look: () => ({
      title: 'Vercel’s answer didn’t name the deployment',
      cause:
        'Vercel usually made it all the same: the next attempt finds it by its commit instead of making another.',
      action: { kind: 'rerun' },
    }),
  },
  {
    rule: 'vercel-unreachable',
    route: 'vercel',
    steps: ['vercel_project', 'vercel_deploy', 'create_dns', 'vercel_domain'],
    look({ code }) {
      const who = code === 'vercel_away' ? 'Vercel' : code === 'dns_away' ? 'Cloudflare' : null
      return (
        who && {
          title: `${who} didn’t answer`,
          cause: `${who}’s MCP server dropped the call (it’s usually brief).`,
          action: { kind: 'rerun' },
        }
      )
    },
  },
  // ── On a host ──
  {
    rule: 'cloudflare-origin-tls',
    route: 'docker',
    steps: ['smoke_test'],
    look({ status }) {
      if (status !== 525 && status !== 526) return null
      return {
        title:
          status === 525
            ? 'Cloudflare couldn’t open HTTPS to Nginx Proxy Manager (525)'
            : 'Nginx Proxy Manager’s certificate isn’t valid for Cloudflare (526)',
        cause:
          'Cloudflare reaches the origin over HTTPS (Full/Strict) and the proxy host has no valid certificate for the name.',
        action: { kind: 'tls' },
        // One that has expired is only replaced where the proxy is pointed.
        restartFrom: status === 525 ? 'create_dns' : 'configure_proxy',
      }
    },
  },
  {
    rule: 'cloudflare-origin-down',
    route: 'docker',
    steps: ['smoke_test'],
    look({ status }) {
      if (status === null || status < 521 || status > 523) return null
      return {
        title: `Cloudflare couldn’t reach Nginx Proxy Manager (${status})`,
        cause: 'The proxy host was just created or re-pointed, or Nginx Proxy Manager was restarting.',
        action: { kind: 'rerun' },
        restartFrom: 'configure_proxy',
      }
    },
  },
  {
    rule: 'localhost-dependency',
    route: 'docker',
    steps: RUNNING,
    look({ logs }) {
      const ports = localhostRefused(logs)
      if (!ports.length) return null
      return {
        title: `The app connects to localhost:${ports.join(', ')}`,
        cause:
          'Inside a container localhost is the container itself; the compose services answer by their names.',
        action: { kind: 'localhost', ports },
        restartFrom: 'start_container',
      }
    },
  },
  {
    rule: 'bind-localhost',
    route: 'docker',
    steps: RUNNING,
    look(failure) {
      const { logs, envKeys, containerPort } = failure
      // Many print this address for people, wherever they listen. On another port it is the port that is wrong.
      const local = listeningPorts(logs).find(({ loopback, port }) => loopback && port === containerPort)
      const values = { HOSTNAME: '0.0.0.0', HOST: '0.0.0.0' }
      const isTried = Object.keys(values).every(name => envKeys.includes(name))
      if (!local || isTried || !isSilent(failure)) return null
      return {
        title: `The app listens on ${local.port} on localhost only`,
        cause: 'Inside a container the app must listen on 0.0.0.0, or nothing outside it can reach it.',
        action: { kind: 'variables', values, ask: [] },
        restartFrom: 'start_container',
      }
    },
  },
  {
    rule: 'port-mismatch',
    route: 'docker',
    steps: RUNNING,
    look(failure) {
      const { logs, containerPort } = failure
      const ports = listeningPorts(logs).map(({ port }) => port)
      const [port] = ports
      if (!port || !containerPort || ports.includes(containerPort) || !isSilent(failure)) return null
      return {
        title: `The app listens on ${port}, the setup says ${containerPort}`,
        cause: `Its log says it listens on ${port}: the container port in the setup is wrong.`,
        action: { kind: 'setup', patch: { containerPort: port } },
        restartFrom: 'start_container',
      }
    },
  },
  {
    rule: 'missing-variables',
    route: 'docker',
    steps: RUNNING,
    look({ logs, envKeys }) {
      const names = missingVariables(logs).filter(name => !envKeys.includes(name))
      if (!names.length) return null
      return {
        title: `The app is missing ${names.slice(0, 3).join(', ')}${names.length > 3 ? '…' : ''}`,
        cause: 'Its log names variables the container wasn’t started with.',
        action: { kind: 'variables', values: {}, ask: names },
        restartFrom: 'start_container',
      }
    },
  },
]
