// What a version has on the test environment, and wouldn't have in production. There its container runs alone, with the variables and
// the hosts of production's setup: whatever a compose file gives it, or starts beside it, serves tests.

import type { DeploySetup } from '../../../../common/deploy-setup'
import type { Tested } from '../../../deploy/records'

/** All that it gives its container besides the image. */
export type Production = Pick<DeploySetup, 'env' | 'extraHosts'>

export interface Lacks {
  /** By name, each with the place that production has it from. */
  missing: { what: string; from: 'setup' | 'image' }[]
  /** Variables that production has too, but that lead to one of the other services. */
  astray: { name: string; service: string }[]
}

export function lacksOf({ env, extraHosts = [] }: Production, { given, services = [] }: Tested): Lacks {
  const hosts = new Set(extraHosts.map(entry => entry.split(':')[0] ?? ''))
  const { variables = [], hosts: names = [], mounts = [], settings = [] } = given ?? {}
  const asked = [
    ...variables.filter(name => !Object.hasOwn(env, name)),
    ...names.filter(name => !hosts.has(name)).map(name => `the host ${name}`),
  ]
  return {
    missing: [
      ...asked.map(what => ({ what, from: 'setup' as const })),
      ...[...mounts, ...settings.map(what => `its ${what}`)].map(what => ({ what, from: 'image' as const })),
    ],
    astray: Object.entries(env).flatMap(([name, value]) => {
      const service = services.find(each => !hosts.has(each) && leadsTo(name, value, each))
      return service ? [{ name, service }] : []
    }),
  }
}

/**
 * Services are often called after their program, and so are users, passwords and drivers: "DB_PASS=postgres" leads nowhere, and
 * whoever releases would have to confirm it.
 */
const NAMES_HOST =
  /(?:(?<!v)host|host_?name|server|broker|node|address|addr|endpoint|ur[il]|upstream|proxy|master|seed)(?:e?s)?$/i

/** What stands before a host, or behind it: "postgres://database/shop", "a:9092,b:9092", "tcp(database:3306)", "Server=database;Port=5432" */
const HOSTS = /(?<=:\/\/|,|\b(?:host|server|data source)\s*=\s*(?:tcp:)?)[\w.-]+|(?<![\w.-])[\w.-]+(?=:\d)/gi

const leadsTo = (name: string, value: string, service: string): boolean =>
  /^[\w.,;\s-]*$/.test(value)
    ? NAMES_HOST.test(name) && value.split(/[,;\s]+/).includes(service)
    : value
        .replace(/:\/\/[^/@?]*@/g, '://')
        .match(HOSTS)
        ?.includes(service) === true

/** "DATABASE_URL, REDIS_URL lead to “database”, “cache” of the compose file" */
export function astrayText(astray: Lacks['astray']): string {
  const names = astray.map(({ name }) => name).join(', ')
  const services = [...new Set(astray.map(({ service }) => `“${service}”`))].join(', ')
  return `${names} ${astray.length === 1 ? 'leads' : 'lead'} to ${services} of the compose file`
}

export const missingText = (missing: Lacks['missing']): string => missing.map(({ what }) => what).join(', ')
