// The variables of production: the test environment's, with what is different there, and then production's own.

import { deployedEnvironment, ENVIRONMENT_VARIABLE, PORT_VARIABLE } from '../../common/deploying/setup/names'

type Values = Readonly<Record<string, string>>

interface Sides {
  test: { hostname: string | null; containerPort: number | null }
  production: { hostname: string; containerPort: number | null; https: boolean }
}

export interface ProductionVariables {
  env: Record<string, string>
  /** "APP_URL: the test address (shop-test.example.com) → shop.example.com." */
  adapted: string[]
  /** The same, with the names of the setup's own. */
  changes: string[]
  /** Names of those that the test environment's setup has given. */
  inherited: string[]
}

/** How a development or test environment calls itself. */
const NOT_PRODUCTION = /^(?:dev|devel|development|local|test|testing|staging|stage|qa|preview)$/i

export function productionVariables(given: Values, { test, production }: Sides, own: Values) {
  const env: Record<string, string> = {}
  const moved: string[] = []
  const renamed: string[] = []
  const ports: string[] = []
  const inherited = Object.keys(given).filter(name => !Object.hasOwn(own, name))
  const address =
    test.hostname && test.hostname.toLowerCase() !== production.hostname.toLowerCase()
      ? addressOf(test.hostname)
      : null
  for (const name of inherited) {
    const before = given[name]!
    let value = before
    if (address) value = value.replace(address, (_found, scheme?: string) => addressFor(production, scheme))
    if (value !== before) moved.push(name)
    if (ENVIRONMENT_VARIABLE.test(name) && NOT_PRODUCTION.test(value.trim())) {
      const now = deployedEnvironment(name)
      renamed.push(`${name} ${value.trim()} → ${now}`)
      value = now
    }
    const from = test.containerPort
    const to = production.containerPort
    if (from && to && from !== to && PORT_VARIABLE.test(name) && value.trim() === String(from)) {
      ports.push(`${name} ${from} → ${to}`)
      value = String(to)
    }
    env[name] = value
  }
  const list = (names: readonly string[]) => names.join(', ')
  const adapted = [
    ...(moved.length
      ? [`${list(moved)}: the test address (${test.hostname}) → ${production.hostname}.`]
      : []),
    ...(renamed.length ? [`${list(renamed)} (production runs as production).`] : []),
    ...(ports.length ? [`${list(ports)} (the app’s container port in the production setup).`] : []),
  ]
  const names = Object.keys(own)
  const changes = [...(names.length ? [`${list(names)}: the production setup’s.`] : []), ...adapted]
  return { env: { ...env, ...own }, adapted, changes, inherited } satisfies ProductionVariables
}

const addressFor = ({ hostname, https }: Sides['production'], scheme?: string): string =>
  scheme ? `http${https || /^https/i.test(scheme) ? 's' : ''}://${hostname}` : hostname

/** Finds the name everywhere in a text, with the scheme before it, but not where it is a part of another name. */
function addressOf(hostname: string): RegExp {
  const exactly = hostname.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  return new RegExp(`(https?://)?(?<![a-z\\d-])${exactly}(?![a-z\\d-]|\\.[a-z\\d])`, 'gi')
}
