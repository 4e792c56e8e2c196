// The rules for failures whose cause is known. Each recognises one failure, and tells what helps against it.

import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import type { StepCode } from '../../../deploy/steps/errors'
import type { SetupInput } from '../../common/deploying/setup/records'
import { hostProblem } from '../drive/host-problems'
import { listeningPorts, localhostRefused, missingVariables } from './log-readers'

export interface FailureFacts {
  step: DeployStepKey
  route: DeployRoute
  code: StepCode | null
  /** The HTTP status that the address answered with. Null: it didn't, or wasn't asked. */
  status: number | null
  error: string
  causes: readonly string[]
  /** The step's log, line by line. */
  lines: readonly string[]
  /** What the container has printed. */
  logs: string
  containerPort: number | null
  envKeys: readonly string[]
}

type Remedy =
  /** Only the user can help, and `what` tells how. */
  | { kind: 'ask'; what: string }
  /** Trying again helps. */
  | { kind: 'rerun' }
  /** Trying again helps, since the steps then ask for a new certificate. */
  | { kind: 'tls' }
  /** Variables lead to these ports on localhost: they have to lead to the compose file's services. */
  | { kind: 'localhost'; ports: number[] }
  /** Sets `values`. The variables in `ask` are worked out if possible, or else the user has to set them. */
  | { kind: 'variables'; values: Record<string, string>; ask: string[] }
  | { kind: 'setup'; patch: SetupInput }

export interface KnownFailure {
  rule: string
  title: string
  cause: string
  action: Remedy
  restartFrom: DeployStepKey
}

/** What a rule finds out. Without `restartFrom`, the retry begins with the failed step. */
type RuleAnswer = Omit<KnownFailure, 'rule' | 'restartFrom'> & Partial<Pick<KnownFailure, 'restartFrom'>>

interface Rule {
  rule: string
  /** The rule is for failures with these traits. A missing one fits all. */
  route?: DeployRoute
  steps?: readonly DeployStepKey[]
  code?: StepCode
  /** Null: the failure is something else. */
  look(failure: FailureFacts): RuleAnswer | null
}

/** Finds the known failure that this one is. Null: it is none of them. */
export function match(failure: FailureFacts): KnownFailure | null {
  const { route, code } = failure
  // A version that is found unfit before the address leads to it has failed in the same way as in a smoke test.
  const step = code === 'unfit' ? 'smoke_test' : failure.step
  for (const { rule, look, ...traits } of RULES) {
    if (traits.route && traits.route !== route) continue
    if (traits.steps && !traits.steps.includes(step)) continue
    if (traits.code && traits.code !== code) continue
    const answer = look(failure)
    if (answer) return { rule, restartFrom: failure.step, ...answer }
  }
  return null
}

/** So many lines at the end of the step's log are searched for a problem of the host. */
const LAST_LINES = 30
const RUN_STEPS: DeployStepKey[] = ['start_container', 'smoke_test']
const AT_VERCEL = 'Vercel needs a change only you can make.'

/** HTTP statuses with which a proxy answers when nothing behind it does. */
const NO_UPSTREAM: readonly (number | null)[] = [502, 503, 504]
const isSilent = ({ code, status }: FailureFacts) => code === 'silent' || NO_UPSTREAM.includes(status)

const ask = (title: string, cause: string, what: string): RuleAnswer => ({
  title,
  cause,
  action: { kind: 'ask', what },
})

/** When several fit, the first one counts. */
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
      const problem = hostProblem({ code, lines: lines.slice(-LAST_LINES) }, { isHosted: route !== 'docker' })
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
      if (code !== 'vercel_away' && code !== 'dns_away') return null
      const service = code === 'vercel_away' ? 'Vercel' : 'Cloudflare'
      return {
        title: `${service} didn’t answer`,
        cause: `${service}’s MCP server dropped the call (it’s usually brief).`,
        action: { kind: 'rerun' },
      }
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
        // A missing certificate is asked for in the step that creates the DNS record. With 526 there is one, but an invalid one, perhaps
        // expired: the step that configures the proxy replaces it.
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
    steps: RUN_STEPS,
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
    steps: RUN_STEPS,
    look(failure) {
      const { logs, envKeys, containerPort } = failure
      // Many programs print a localhost address for people to click, wherever they listen. So this only counts when nothing
      // answers, and when the port is the right one: a wrong port has a rule of its own.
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
    steps: RUN_STEPS,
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
    steps: RUN_STEPS,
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
