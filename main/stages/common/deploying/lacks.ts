// Finds out what a version has on the test environment, and wouldn't have in production. In production its container
// runs alone, with the variables and hosts of production's own setup. What the compose file gives it, or starts beside
// it, is there for tests only.

import type { DeploySetup } from '../../../../common/deploy-setup'
import type { Tested } from '../../../deploy/records'

/** All that production's setup gives the container besides the image. */
export type ProductionSetup = Pick<DeploySetup, 'env' | 'extraHosts'>

export interface Lacks {
  /** What would be missing, by name, and where production would have to get it from. */
  missing: { what: string; from: 'setup' | 'image' }[]
  /** Variables that production has, but that lead to a service of the compose file, which it hasn't. */
  astray: { name: string; service: string }[]
}

export function lacksOf({ env, extraHosts = [] }: ProductionSetup, { given, services = [] }: Tested): Lacks {
  const hosts = new Set(extraHosts.map(entry => entry.split(':')[0] ?? ''))
  const { variables = [], hosts: names = [], mounts = [], settings = [] } = given ?? {}
  const fromSetup = [
    ...variables.filter(name => !Object.hasOwn(env, name)),
    ...names.filter(name => !hosts.has(name)).map(name => `the host ${name}`),
  ]
  return {
    missing: [
      ...fromSetup.map(what => ({ what, from: 'setup' as const })),
      ...[...mounts, ...settings.map(what => `its ${what}`)].map(what => ({ what, from: 'image' as const })),
    ],
    astray: Object.entries(env).flatMap(([name, value]) => {
      const service = services.find(each => !hosts.has(each) && leadsTo(name, value, each))
      return service ? [{ name, service }] : []
    }),
  }
}

/**
 * Names of variables that hold a host. Services are often called after their program, and so are users and passwords:
 * "DB_PASS=postgres" leads to no service, and mustn't be taken for one that does.
 */
const NAMES_HOST =
  /(?:(?<!v)host|host_?name|server|broker|node|address|addr|endpoint|ur[il]|upstream|proxy|master|seed)(?:e?s)?$/i

/**
 * A host within a value, by what stands before or behind it: "postgres://database/shop", "a:9092,b:9092",
 * "tcp(database:3306)", "Server=database;Port=5432"
 */
const HOSTS = /(?<=:\/\/|,|\b(?:host|server|data source)\s*=\s*(?:tcp:)?)[\w.-]+|(?<![\w.-])[\w.-]+(?=:\d)/gi

/**
 * Whether the variable leads to the service: by its name when the value is a plain word, else by an address in the
 * value.
 */
function leadsTo(name: string, value: string, service: string): boolean {
  const isPlainWords = /^[\w.,;\s-]*$/.test(value)
  if (isPlainWords) return NAMES_HOST.test(name) && value.split(/[,;\s]+/).includes(service)
  const withoutLogin = value.replace(/:\/\/[^/@?]*@/g, '://')
  return withoutLogin.match(HOSTS)?.includes(service) === true
}

/** "DATABASE_URL, REDIS_URL lead to “database”, “cache” of the compose file" */
export function astrayText(astray: Lacks['astray']): string {
  const names = astray.map(({ name }) => name).join(', ')
  const services = [...new Set(astray.map(({ service }) => `“${service}”`))].join(', ')
  return `${names} ${astray.length === 1 ? 'leads' : 'lead'} to ${services} of the compose file`
}

export const missingText = (missing: Lacks['missing']): string => missing.map(({ what }) => what).join(', ')
