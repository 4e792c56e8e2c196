// Makes the setup of production out of what its dialog sends. What that leaves out keeps its value; what can't be is refused with a
// sentence, which the dialog shows.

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

type Test = Pick<DeploySetup, 'hostname' | 'ports' | 'containerPort' | 'smokePaths' | 'proxied'> | null

/** The dialog shows what production has from the test environment, and sends it back: that goes on following it. */
function followsTest<T>(value: T, isOwn: boolean, inherited: T | undefined): boolean {
  return !isOwn && inherited !== undefined && isDeepStrictEqual(value, inherited)
}

/** Throws a `SetupError`. */
export function setupFrom(
  input: ProductionSetupInput,
  stored: ProductionSetup | null,
  test: Test,
): ProductionSetup {
  const hostname = hostnameOf(input.hostname ?? stored?.hostname, test)
  const typedPaths =
    input.smokePaths === undefined ? (stored?.smokePaths ?? []) : smokePathsOf(input.smokePaths)
  const hasPaths = Boolean(stored?.smokePaths.length)
  const smokePaths = followsTest(typedPaths, hasPaths, test?.smokePaths) ? [] : typedPaths
  const migrationCommand =
    input.migrationCommand === undefined
      ? (stored?.migrationCommand ?? null)
      : commandOf(input.migrationCommand)
  const extraHosts = [...parseExtraHosts(input.extraHosts, stored?.extraHosts)]
  const { ports, containerPort: typedPort } = portsOf(input.ports, stored)
  const isSame = followsTest(
    typedPort,
    ports.length > 0 || Boolean(stored?.containerPort),
    test?.containerPort,
  )
  const containerPort = isSame ? null : typedPort
  const env = variablesOf(input, stored)
  const taken = ports.find(({ host }) => test?.ports?.some(port => port.host === host))
  if (taken) {
    throw new SetupError(
      `Ports: host port ${taken.host} is the test environment’s; pick another the proxy reaches.`,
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
  const wrong = paths.find(path => !staysThere(path))
  if (wrong) throw new SetupError(`Smoke paths: “${wrong.slice(0, 60)}” must start with /.`)
  return paths.slice(0, MOST_SMOKE_PATHS)
}

/** "//other.example" and "/\other.example" lead to another site. */
function staysThere(path: string): boolean {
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
  const given: Ports | null = rowsOf(
    typed,
    'Ports: give the app’s row (the first) a host port too, or remove the other rows: with fixed ports every row is published as typed.',
  )
  return given ?? { ports: [], containerPort: null }
}

function variablesOf(
  { env, envRemove = [] }: ProductionSetupInput,
  stored: ProductionSetup | null,
): Record<string, string> {
  const typed = env?.trim() ? parsed(env) : {}
  const kept = Object.entries(stored?.env ?? {}).filter(([name]) => !envRemove.includes(name))
  const all = { ...Object.fromEntries(kept), ...typed }
  if (Object.keys(all).length > MOST_VARIABLES) {
    throw new SetupError(`Production variables: up to ${MOST_VARIABLES}.`)
  }
  return all
}

function parsed(text: string): Record<string, string> {
  try {
    return parseEnv(text)
  } catch (error) {
    if (!(error instanceof SetupError)) throw error
    throw new SetupError(error.message.replace(/^Variables/, 'Production variables'))
  }
}
