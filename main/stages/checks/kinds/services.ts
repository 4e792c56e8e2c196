// Recognises tests that have failed because they need a database, a queue or the like that doesn't run on this computer. No agent can fix
// that in the code.

import { readdir } from 'node:fs/promises'
import { readInside } from '../../../git'
import type { Found } from '../../common/records'
import { setupFinding } from '../findings/finding'
import type { RepoFacts } from '../repository/records'

const NO_ANSWER = /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|connection refused|can(?:'|no)t (?:reach|connect to)/i
/** "::1:5432", "localhost:5432", "(127.0.0.1), port 5432", "ENOTFOUND db" */
const ADDRESS = /((?:::1|[\w.-]+)\]?)["'`)]*(?::|,? port )(\d{2,5})\b|(?:ENOTFOUND|EAI_AGAIN) ([\w.-]+)/g

/** The ports of the usual databases, queues and caches. */
const PORTS = [
  1433, 1521, 3306, 5432, 5433, 26257, 27017, 6379, 11211, 4222, 5672, 7687, 8123, 9042, 9092, 9200,
]

/** Files that name the services of a product. */
const SETTINGS_FILE = /^(?:\.env(?:\..+)?|(?:docker-)?compose(?:\..+)?\.ya?ml)$/

/**
 * Answers a function that finds the service which a test's failure speaks of: "localhost:5432". Only the ports of the usual services count,
 * and those that the product's settings name: any other refused connection may be to a server that the product itself has to start.
 */
export async function servicesOf({
  root,
}: Pick<RepoFacts, 'root'>): Promise<(failure: string) => string | null> {
  const names = (await readdir(root).catch(() => [])).filter(name => SETTINGS_FILE.test(name))
  const texts = await Promise.all(names.map(name => readInside(root, name).catch(() => null)))
  const settings = texts.join('\n')
  return failure => {
    const lines = failure.split('\n').filter(line => NO_ANSWER.test(line))
    for (const [, host, port, unknownHost] of lines.flatMap(line => [...line.matchAll(ADDRESS)])) {
      if (port && (PORTS.includes(Number(port)) || namesPort(settings, port))) {
        const isThisComputer = /^(?:::1|127\.0\.0\.1)/.test(host!)
        return `${isThisComputer ? 'localhost' : host}:${port}`
      }
      if (unknownHost && namesHost(settings, unknownHost)) return unknownHost
    }
    return null
  }
}

const namesPort = (settings: string, port: string) => new RegExp(`[:"'=]${port}\\b`).test(settings)

const namesHost = (settings: string, host: string) =>
  new RegExp(`(?:^|[\\s@/=])${host.replaceAll('.', '\\.')}\\b`, 'm').test(settings)

/** The finding that says which services are missing. */
export const needsService = (services: readonly string[]): Found =>
  setupFinding(
    'service',
    `The tests need a service that doesn’t run: ${[...new Set(services)].join(', ')}`,
    'Start it (the product’s README or its compose file may say how), then run the check again.',
  )
