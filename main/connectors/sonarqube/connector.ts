// SonarQube, which judges the quality of a product's code: the user brings an instance and a token.

import { counted } from '../../../common/amounts'
import type { ConnectorApp, ConnectorStatus, SonarLogin, SonarQubeConfig } from '../../../common/connections'
import { type Env, OS } from '../../core/platform'
import { getShellEnv } from '../../core/process'
import { timed } from '../../core/time-limit'
import { blankStatus, type Connector, type ConnectorTest } from '../../integrations'
import { keep } from '../common/kept'
import { configuring, messageOf, testOf } from '../common/status'
import { ServiceError } from '../common/web'
import { dockerApp, openEngine } from '../docker/desktop'
import { readEngine } from '../docker/engine'
import { checkAccount, type SonarAccount } from './account'
import { downloadImage, hasImage, IMAGE } from './image'
import { askMcpServer, hostsMcp, type McpAnswer } from './mcp-server'
import { cloudAddresses, forgetConfig, loginFrom, PLATFORM, readConfig } from './settings'

export const sonarQubeConnector: Connector = {
  // Runs the same inspection as the test, but drops whether the server was unreachable, which only
  // the test reports.
  status: async () => (await inspect()).status,
  async test(): Promise<ConnectorTest> {
    const { status, unreachable, latencyMs } = await timed(inspect)
    return {
      ...testOf({ ...status, latencyMs }, describe(status), whatIsMissing(status)),
      // The token, Docker and its image are this user's own. Only a server that is away is away for everybody.
      onlyHere: !unreachable,
      tokenExpiry: status.sonar?.tokenExpiry ?? null,
    }
  },
  // Turns a status into labelled text values. Optional entries are left out entirely rather than
  // set to null, and the result is empty while SonarQube isn't set up. The instance is null after
  // a failed account check, so the platform's name stands in for it.
  configFor({ sonar, serverUrl, server, tools }) {
    if (!sonar) return {}
    const { platform, instance, url, organization, via } = sonar
    const hosted = via === 'hosted'
    return {
      platform: instance ?? PLATFORM[platform],
      instance: url,
      ...(organization && { organization }),
      transport: hosted ? 'Streamable HTTP · hosted by SonarQube' : `stdio · Docker (${IMAGE})`,
      ...(hosted && { url: serverUrl }),
      ...(server && { server: `${server.name} ${server.version}`.trim() }),
      tools: String(tools.length),
      auth: `User token · ${OS.keychain}`,
    }
  },
  configure: configuring(async (input, signal) => {
    // Nothing is saved until the input, the account and the choice of MCP server have all gone
    // through. An error in one of these steps leaves the saved login as it was.
    const login = await loginFrom(input)
    const account = await checkAccount(login, signal)
    const mcpUrl = await mcpUrlOf(login, signal)
    // Taken from the account and not from the login: the user may have left the field blank, and
    // checkAccount then finds the only organization that the token reaches.
    const { organization } = account
    const sonar: SonarQubeConfig = { ...login, organization, via: mcpUrl ? 'hosted' : 'docker', mcpUrl }
    // Saved before the MCP server is asked for its tools. If Docker isn't running or the image is
    // missing, the status says so, and the user doesn't have to enter the token again.
    await keep('sonarqube', 'token', sonar)
    // Passes on the account that was just checked, so SonarQube isn't asked for it twice.
    return statusOf(sonar, { account, signal })
  }),

  forget: forgetConfig,
  installServer: downloadImage,
  openApp: async () => openEngine(await getShellEnv()),
}

/** The address of the MCP server that SonarQube runs itself. Null: it runs none, and one has to be started in Docker. */
async function mcpUrlOf(login: SonarLogin, signal: AbortSignal): Promise<string | null> {
  // The cloud addresses come from the configuration. A server has to be probed, and anything but a
  // proper MCP answer leads to Docker.
  if (login.platform !== 'server') return cloudAddresses(login.platform).mcpUrl
  return (await hostsMcp(login, signal)) ? `${login.url}/mcp` : null
}

/**
 * Turns a failed account check into a status with an error instead of throwing. A failure to read
 * the saved login does reach the caller, as that happens before the try block.
 */
async function inspect(): Promise<{ status: ConnectorStatus; unreachable: boolean }> {
  const sonar = await readConfig()
  if (!sonar) return { status: sonarStatus(), unreachable: false }
  try {
    return { status: await statusOf(sonar, { account: await checkAccount(sonar) }), unreachable: false }
  } catch (error) {
    // Only a ServiceError can carry this mark. A rejected token or an unexpected error counts as a
    // problem of this user's setup.
    const unreachable = error instanceof ServiceError && error.unreachable
    return { status: await statusOf(sonar, { accountError: messageOf(error) }), unreachable }
  }
}

/**
 * Without fields this is the status of a connector that isn't set up: its sonar value is null,
 * which the functions below test for.
 */
const sonarStatus = (fields: Partial<Omit<ConnectorStatus, 'toolId'>> = {}) =>
  blankStatus({
    toolId: 'sonarqube',
    kind: 'token',
    transport: 'http',
    sonar: null,
    ...fields,
  })

/**
 * Expects either an account or the error that prevented one. Without an account the MCP server
 * isn't contacted, but Docker is still looked at, so the status can show the app and the image.
 */
async function statusOf(
  sonar: SonarQubeConfig,
  { account, accountError, signal }: { account?: SonarAccount; accountError?: string; signal?: AbortSignal },
): Promise<ConnectorStatus> {
  const env = await getShellEnv()
  const { platform, url, organization, via, mcpUrl } = sonar
  // Null means that SonarQube hosts the MCP server. The lines below use this to choose the
  // transport and to leave out the app and the image.
  const docker = via === 'docker' ? await lookAtDocker(env) : null
  // A hosted server needs nothing on this machine. A container needs both a running engine and a
  // downloaded image.
  const canStart = !docker || (docker.app.running && docker.present)
  const answer = account && canStart ? await askMcpServer(sonar, env, signal) : NO_ANSWER
  const { user = null, tokenExpiry = null, instance = null } = account ?? {}
  // An error from the account check takes precedence over one from the MCP server. The connector
  // counts as authorized only when the MCP server has identified itself, not merely when the
  // account check passed.
  return sonarStatus({
    transport: docker ? 'stdio' : 'http',
    serverUrl: mcpUrl ?? `docker run ${IMAGE}`,
    authorized: answer.server !== null,
    app: docker?.app ?? null,
    server: answer.server,
    tools: answer.tools,
    error: accountError ?? answer.error,
    sonar: {
      platform,
      url,
      organization,
      user,
      tokenExpiry,
      instance,
      via,
      image: docker && { name: IMAGE, present: docker.present, damaged: answer.damaged },
      projects: answer.projects,
    },
  })
}

/**
 * Stands for a server that wasn't asked. Its error is null because the reason lies elsewhere: in
 * the account error, or in the state of Docker that whatIsMissing puts into words.
 */
const NO_ANSWER: McpAnswer = { server: null, tools: [], projects: null, error: null, damaged: false }

async function lookAtDocker(env: Env): Promise<{ app: ConnectorApp; present: boolean }> {
  const engine = await readEngine(env)
  // While the engine is stopped the image counts as absent without a lookup, since Docker couldn't
  // answer one.
  return { app: dockerApp(engine), present: engine.running && (await hasImage(env)) }
}

/** What the user has to do before the MCP server can answer. */
function whatIsMissing({ sonar, app }: ConnectorStatus): string {
  // The order matters, as each step depends on the one before: a login, then Docker installed,
  // then running, then the image. With Docker stopped, the image also counts as absent, so asking
  // about it earlier would give the wrong advice.
  if (!sonar) return 'Add your SonarQube user token first.'
  if (app && !app.installed) {
    return `The SonarQube MCP server runs in Docker, and Docker isn’t installed on ${OS.thisDevice}.`
  }
  if (app && !app.running) return 'Docker isn’t running, so the SonarQube MCP server can’t start.'
  if (sonar.image && !sonar.image.present) return `Download the ${IMAGE} image first.`
  return 'The SonarQube MCP server didn’t answer.'
}

function describe({ sonar, server, tools }: ConnectorStatus): string {
  const { platform, instance, organization, projects } = sonar ?? {}
  // Parts that are null, undefined or false are filtered out. The project count is compared with
  // null so that a count of 0 is still shown.
  return [
    instance ?? (platform && PLATFORM[platform]),
    organization,
    server && `${server.name} ${server.version}`.trim(),
    counted(tools.length, 'tool'),
    projects != null && counted(projects, 'project'),
  ]
    .filter(Boolean)
    .join(' · ')
}
