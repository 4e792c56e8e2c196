// Finds out how the setup of the next release differs from that of the live version, and shows it before anybody confirms the release. It
// may differ without anybody wanting it: another computer may have set production up, and this one has only the test environment's
// database.

import { createHash } from 'node:crypto'
import { stageRoute } from '../../common/deploying/deployments'
import { changedForContainer } from '../../common/deploying/setup/fields'
import { isStoreHost, isStoreUrl } from '../../common/deploying/setup/services'
import type { RunningVariables, Stage10Memory } from '../memory'
import { liveRelease } from '../record/versions'
import type { Applied, ProductionConfig, ReleaseEntry, Stage10View } from '../records'
import { mappingOf, runtimeFingerprint } from './fingerprint'
import { setupForSteps } from './for-steps'

type Values = Readonly<Record<string, string>>

/** One line for each change, as "DATABASE_URL added", without any values. Null: nobody can tell what the live version was started with. */
export function changesForLive(record: Stage10Memory): string[] | null {
  const live = liveRelease(record)
  const { config } = record
  if (!live || !config) return null
  // What is kept of the live release: its setup, and in `applied` fingerprints of what its container was started with.
  const { entry } = live
  const setup = setupForSteps(record)
  // The variables were read some time ago, and another container may be live by now.
  const running =
    record.runningVariables && record.runningVariables.container === record.live?.container
      ? record.runningVariables
      : null
  if (!running && !entry?.applied) return null
  const variables = running
    ? changedSince(running, setup.env)
    : changesSinceEntry(entry?.applied as Applied, setup.env)
  const hasMoved = entry !== null && entry.config.hostname !== config.hostname
  return [
    ...(hasMoved ? [`address changed to ${config.hostname}`] : []),
    ...variables,
    ...(entry?.applied ? placeChanges(entry, entry.applied, config) : []),
  ]
}

/** "DATABASE_URL, API_KEY added". No names give no line. */
const changeLine = (names: readonly string[], change: string): string[] =>
  names.length ? [`${names.join(', ')} ${change}`] : []

/** Compares the variables with those of the running container. Variables that only its image sets don't count as removed. */
function changedSince({ salt, digests, ofImage }: RunningVariables, env: Values): string[] {
  // The host has made its digests in the same way: of the salt, and "NAME=value" in hex digits.
  const digestOf = (name: string) => {
    const hex = Buffer.from(`${name}=${env[name]}`).toString('hex')
    return createHash('sha256').update(`${salt}${hex}`).digest('hex').slice(0, 16)
  }
  const names = Object.keys(env)
  return [
    ...changeLine(
      names.filter(name => !Object.hasOwn(digests, name)),
      'added',
    ),
    ...changeLine(
      Object.keys(digests).filter(name => !Object.hasOwn(env, name) && !ofImage.includes(name)),
      'removed',
    ),
    ...changeLine(
      names.filter(name => Object.hasOwn(digests, name) && digests[name] !== digestOf(name)),
      'changed',
    ),
  ]
}

/** Compares the variables with the fingerprint in the release's entry. That doesn't tell which values have changed. */
function changesSinceEntry(applied: Applied, env: Values): string[] {
  const names = Object.keys(env)
  const changes = [
    ...changeLine(
      names.filter(name => !applied.names.includes(name)),
      'added',
    ),
    ...changeLine(
      applied.names.filter(name => !Object.hasOwn(env, name)),
      'removed',
    ),
  ]
  if (changes.length) return changes
  return runtimeFingerprint(env) === applied.env ? [] : ['variable values changed']
}

/** What else has changed for the container: "extra hosts changed". */
function placeChanges(
  { plan: { hostPort }, config }: ReleaseEntry,
  { mapping }: Applied,
  newConfig: ProductionConfig,
): string[] {
  const havePortsChanged = hostPort !== null && mapping !== null && mapping !== mappingOf(newConfig, hostPort)
  const changedFields = changedForContainer(config, newConfig).filter(
    name => name !== 'ports' && name !== 'containerPort',
  )
  const words = changedFields.map(name => name.replace(/[A-Z]/g, letter => ` ${letter.toLowerCase()}`))
  return [...words, ...(havePortsChanged ? ['ports'] : [])].map(field => `${field} changed`)
}

/** What the screen says about the setup of the next release. Null: there is nothing to say. */
export function differencesOf(record: Stage10Memory): Stage10View['differences'] {
  if (!record.config || stageRoute(record) === 'github_actions') return null
  const changed = changesForLive(record)
  const testStores = sharedStores(record.testSetup?.env ?? {}, setupForSteps(record).env)
  return changed || testStores.length ? { changed, testStores } : null
}

/** Names of variables that make production use a data store of the test environment. */
export function sharedStores(test: Values, production: Values): string[] {
  const stores = new Set(Object.keys(test).flatMap(name => storeOf(name, test) ?? []))
  return Object.keys(production).filter(name => {
    const store = storeOf(name, production)
    return store !== null && stores.has(store)
  })
}

/** The data store that a variable leads to: "db.example.com:5432/shop". Null: it leads to none. */
function storeOf(name: string, env: Values): string | null {
  const value = env[name]!.trim()
  if (isStoreUrl(value)) {
    const [, place = ''] = /:\/\/(?:[^/?#]*@)?([^?#]*)/.exec(value) ?? []
    return place.replace(/\/$/, '').toLowerCase()
  }
  if (!value || !isStoreHost(name)) return null
  // The variable only names the server. Which database is meant stands in another one, as DB_NAME beside DB_HOST.
  const prefix = name.replace(/_?(?:HOST|HOSTNAME|SERVER)$/, '')
  const database = ['NAME', 'DATABASE', 'DB'].map(part => env[`${prefix}_${part}`] ?? env[`${prefix}${part}`])
  return `${prefix} ${value} ${database.find(Boolean) ?? ''}`.toLowerCase()
}
