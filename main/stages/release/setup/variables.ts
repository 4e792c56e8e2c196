// Makes the variables of production. They are the test environment's, adapted to production, and over them production's own.

import { deployedEnvironment, ENVIRONMENT_VARIABLE, PORT_VARIABLE } from '../../common/deploying/setup/names'

type Values = Readonly<Record<string, string>>

/** What is different between the two environments. The ports are null when no container is started. */
interface Sides {
  test: { hostname: string | null; containerPort: number | null }
  production: { hostname: string; containerPort: number | null; https: boolean }
}

export interface ProductionVariables {
  env: Record<string, string>
  /** Says what was adapted: "APP_URL: the test address (shop-test.example.com) → shop.example.com." */
  adapted: string[]
  /** The lines of `adapted`, and before them one with the names of production's own variables. */
  changes: string[]
  /** Names of the variables that come from the test environment. */
  inherited: string[]
}

/** Values by which a development or test environment names itself, as in NODE_ENV. */
const NOT_PRODUCTION = /^(?:dev|devel|development|local|test|testing|staging|stage|qa|preview)$/i

export function productionVariables(testEnv: Values, { test, production }: Sides, productionEnv: Values) {
  const env: Record<string, string> = {}
  const withNewAddress: string[] = []
  const withNewEnvironment: string[] = []
  const withNewPort: string[] = []
  const inherited = Object.keys(testEnv).filter(name => !Object.hasOwn(productionEnv, name))
  const address =
    test.hostname && test.hostname.toLowerCase() !== production.hostname.toLowerCase()
      ? addressOf(test.hostname)
      : null

  for (const name of inherited) {
    const testValue = testEnv[name]!
    let value = testValue
    if (address) value = value.replace(address, (_found, scheme?: string) => addressFor(production, scheme))
    if (value !== testValue) withNewAddress.push(name)
    if (ENVIRONMENT_VARIABLE.test(name) && NOT_PRODUCTION.test(value.trim())) {
      const productionName = deployedEnvironment(name)
      withNewEnvironment.push(`${name} ${value.trim()} → ${productionName}`)
      value = productionName
    }
    const from = test.containerPort
    const to = production.containerPort
    if (from && to && from !== to && PORT_VARIABLE.test(name) && value.trim() === String(from)) {
      withNewPort.push(`${name} ${from} → ${to}`)
      value = String(to)
    }
    env[name] = value
  }

  const joined = (names: readonly string[]) => names.join(', ')
  const adapted = [
    ...(withNewAddress.length
      ? [`${joined(withNewAddress)}: the test address (${test.hostname}) → ${production.hostname}.`]
      : []),
    ...(withNewEnvironment.length ? [`${joined(withNewEnvironment)} (production runs as production).`] : []),
    ...(withNewPort.length
      ? [`${joined(withNewPort)} (the app’s container port in the production setup).`]
      : []),
  ]
  const names = Object.keys(productionEnv)
  const changes = [...(names.length ? [`${joined(names)}: the production setup’s.`] : []), ...adapted]
  return { env: { ...env, ...productionEnv }, adapted, changes, inherited } satisfies ProductionVariables
}

/** Production's address in the place of the test address. With a scheme before it, it gets production's. */
const addressFor = ({ hostname, https }: Sides['production'], scheme?: string): string =>
  scheme ? `http${https || /^https/i.test(scheme) ? 's' : ''}://${hostname}` : hostname

/** Finds the name everywhere in a text, with the scheme before it, but not where it is a part of another name. */
function addressOf(hostname: string): RegExp {
  const escapedName = hostname.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  return new RegExp(`(https?://)?(?<![a-z\\d-])${escapedName}(?![a-z\\d-]|\\.[a-z\\d])`, 'gi')
}
