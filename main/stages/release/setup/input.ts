// Reads what the dialog of the production setup sends. Fields that are left out keep their values. Wrong ones are refused with a sentence
// for the dialog.

import { isIP } from 'node:net'
import { isDeepStrictEqual } from 'node:util'
import type { DeploySetup, HostPort } from '../../../../common/deploy-setup'
import { parseExtraHosts } from '../../../deploy/compose/extra-hosts'
import { type Ports, rowsOf, SetupError } from '../../../deploy/compose/ports'
import { placeOf } from '../../common/deploying/setup/places'
import { MOST_VARIABLES, parseEnv } from '../../common/deploying/setup/variables'
import type { ProductionSetup, ProductionSetupInput } from '../records'

const MOST_SMOKE_PATHS = 10
const LONGEST_COMMAND = 300
const EXAMPLE = 'shop.example.com'

type TestSetup = Pick<DeploySetup, 'hostname' | 'ports' | 'containerPort' | 'smokePaths' | 'proxied'> | null

/**
 * Whether a field goes on following the test environment's. The dialog shows the inherited value and sends it back unchanged, which doesn't
 * make it production's own. `isOwn`: production had a value of its own before.
 */
function followsTest<T>(value: T, isOwn: boolean, inherited: T | undefined): boolean {
  return !isOwn && inherited !== undefined && isDeepStrictEqual(value, inherited)
}

/** `stored` is the setup until now, and `test` that of the test environment. Throws a `SetupError` with a sentence for the user. */
export function setupFrom(
  input: ProductionSetupInput,
  stored: ProductionSetup | null,
  test: TestSetup,
): ProductionSetup {
  const hostname = hostnameOf(input.hostname ?? stored?.hostname, test)
  const typedPaths =
    input.smokePaths === undefined ? (stored?.smokePaths ?? []) : smokePathsOf(input.smokePaths)
  const hasOwnPaths = Boolean(stored?.smokePaths.length)
  const smokePaths = followsTest(typedPaths, hasOwnPaths, test?.smokePaths) ? [] : typedPaths

  const migrationCommand =
    input.migrationCommand === undefined
      ? (stored?.migrationCommand ?? null)
      : commandOf(input.migrationCommand)
  const extraHosts = [...parseExtraHosts(input.extraHosts, stored?.extraHosts)]

  const { ports, containerPort: typedPort } = portsOf(input.ports, stored)
  const followsTestPort = followsTest(
    typedPort,
    ports.length > 0 || Boolean(stored?.containerPort),
    test?.containerPort,
  )
  const containerPort = followsTestPort ? null : typedPort

  const env = variablesOf(input, stored)
  const takenPort = ports.find(({ host }) => test?.ports?.some(port => port.host === host))
  if (takenPort) {
    throw new SetupError(
      `Ports: host port ${takenPort.host} is the test environment’s; pick another the proxy reaches.`,
    )
  }

  return {
    hostname,
    dnsTarget: placeOf(input.dnsTarget, stored?.dnsTarget, 'DNS target'),
    proxied: input.proxied === undefined ? (stored?.proxied ?? false) : input.proxied === true,
    smokePaths,
    migrationCommand,
    extraHosts,
    ports: [...ports],
    containerPort,
    env,
    // Secrets that were replaced earlier. They are still hidden wherever they turn up.
    ...(stored?.former && { former: stored.former }),
  }
}

function hostnameOf(typed: unknown, test: Pick<DeploySetup, 'hostname'> | null): string {
  const name = placeOf(typed, null, 'Production address')
  if (!name || isIP(name)) throw new SetupError(`Production address: enter the public name (${EXAMPLE}).`)
  if (name === test?.hostname.toLowerCase()) {
    throw new SetupError('Production address: it must differ from the test environment’s.')
  }
  return name
}

function smokePathsOf(typed: unknown): string[] {
  const paths = (Array.isArray(typed) ? typed : String(typed ?? '').split(/[\s,]+/))
    .map(path => String(path).trim())
    .filter(Boolean)
  const wrong = paths.find(path => !staysOnSite(path))
  if (wrong) throw new SetupError(`Smoke paths: “${wrong.slice(0, 60)}” must start with /.`)
  return paths.slice(0, MOST_SMOKE_PATHS)
}

/** Whether a path stays on the site. "//other.example" and "/\other.example" would lead to another one. */
function staysOnSite(path: string): boolean {
  const site = 'http://here'
  return path.startsWith('/') && URL.canParse(path, site) && new URL(path, site).origin === site
}

function commandOf(typed: unknown): string | null {
  const command = String(typed ?? '').trim()
  if (command.length > LONGEST_COMMAND) {
    throw new SetupError(`Migration command: keep it under ${LONGEST_COMMAND} characters.`)
  }
  return command || null
}

function portsOf(
  typed: ProductionSetupInput['ports'],
  stored: ProductionSetup | null,
): { ports: readonly HostPort[]; containerPort: number | null } {
  if (typed === undefined) return { ports: stored?.ports ?? [], containerPort: stored?.containerPort ?? null }
  const typedPorts: Ports | null = rowsOf(
    typed,
    'Ports: give the app’s row (the first) a host port too, or remove the other rows: with fixed ports every row is published as typed.',
  )
  return typedPorts ?? { ports: [], containerPort: null }
}

function variablesOf(
  { env, envRemove = [] }: ProductionSetupInput,
  stored: ProductionSetup | null,
): Record<string, string> {
  const typed = env?.trim() ? parseVariables(env) : {}
  const keptVariables = Object.entries(stored?.env ?? {}).filter(([name]) => !envRemove.includes(name))
  const all = { ...Object.fromEntries(keptVariables), ...typed }
  if (Object.keys(all).length > MOST_VARIABLES) {
    throw new SetupError(`Production variables: up to ${MOST_VARIABLES}.`)
  }
  return all
}

function parseVariables(text: string): Record<string, string> {
  try {
    return parseEnv(text)
  } catch (error) {
    if (!(error instanceof SetupError)) throw error
    throw new SetupError(error.message.replace(/^Variables/, 'Production variables'))
  }
}
