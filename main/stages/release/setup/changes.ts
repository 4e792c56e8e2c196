// What a release would change for the version that is live, before anybody confirms it: an address of the test environment's own
// database, say, where another computer has set up production's.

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

/** With the names alone. Null: nobody can tell what the live version was started with. */
export function changesForLive(record: Stage10Memory): string[] | null {
  const live = liveRelease(record)
  const { config } = record
  if (!live || !config) return null
  const { entry } = live
  const setup = setupForSteps(record)
  const running =
    record.runningVariables && record.runningVariables.container === record.live?.container
      ? record.runningVariables
      : null
  if (!running && !entry?.applied) return null
  const variables = running
    ? changedSince(running, setup.env)
    : changedSinceEntry(entry?.applied as Applied, setup.env)
  const hasMoved = entry !== null && entry.config.hostname !== config.hostname
  return [
    ...(hasMoved ? [`address changed to ${config.hostname}`] : []),
    ...variables,
    ...(entry?.applied ? placeChanges(entry, entry.applied, config) : []),
  ]
}

const said = (names: readonly string[], what: string): string[] =>
  names.length ? [`${names.join(', ')} ${what}`] : []

/** By its container. What only its image has set is no variable of anybody's. */
function changedSince({ salt, digests, ofImage }: RunningVariables, env: Values): string[] {
  const digestOf = (name: string) => {
    const hex = Buffer.from(`${name}=${env[name]}`).toString('hex')
    return createHash('sha256').update(`${salt}${hex}`).digest('hex').slice(0, 16)
  }
  const names = Object.keys(env)
  return [
    ...said(
      names.filter(name => !Object.hasOwn(digests, name)),
      'added',
    ),
    ...said(
      Object.keys(digests).filter(name => !Object.hasOwn(env, name) && !ofImage.includes(name)),
      'removed',
    ),
    ...said(
      names.filter(name => Object.hasOwn(digests, name) && digests[name] !== digestOf(name)),
      'changed',
    ),
  ]
}

function changedSinceEntry(applied: Applied, env: Values): string[] {
  const names = Object.keys(env)
  const changes = [
    ...said(
      names.filter(name => !applied.names.includes(name)),
      'added',
    ),
    ...said(
      applied.names.filter(name => !Object.hasOwn(env, name)),
      'removed',
    ),
  ]
  if (changes.length) return changes
  return runtimeFingerprint(env) === applied.env ? [] : ['variable values changed']
}

function placeChanges(
  { plan: { hostPort }, config }: ReleaseEntry,
  { mapping }: Applied,
  now: ProductionConfig,
): string[] {
  const areOthers = hostPort !== null && mapping !== null && mapping !== mappingOf(now, hostPort)
  const changed = changedForContainer(config, now).filter(
    name => name !== 'ports' && name !== 'containerPort',
  )
  const words = changed.map(name => name.replace(/[A-Z]/g, letter => ` ${letter.toLowerCase()}`))
  return [...words, ...(areOthers ? ['ports'] : [])].map(what => `${what} changed`)
}

/** Null: there is nothing to tell. */
export function differencesOf(record: Stage10Memory): Stage10View['differences'] {
  if (!record.config || stageRoute(record) === 'github_actions') return null
  const changed = changesForLive(record)
  const testStores = sharedStores(record.testSetup?.env ?? {}, setupForSteps(record).env)
  return changed || testStores.length ? { changed, testStores } : null
}

/** Variables with which production would read and write what the test environment does. */
export function sharedStores(test: Values, production: Values): string[] {
  const stores = new Set(Object.keys(test).flatMap(name => storeOf(name, test) ?? []))
  return Object.keys(production).filter(name => {
    const store = storeOf(name, production)
    return store !== null && stores.has(store)
  })
}

/** "db.example.com:5432/shop". Null: it leads to none. */
function storeOf(name: string, env: Values): string | null {
  const value = env[name]!.trim()
  if (isStoreUrl(value)) {
    const [, place = ''] = /:\/\/(?:[^/?#]*@)?([^?#]*)/.exec(value) ?? []
    return place.replace(/\/$/, '').toLowerCase()
  }
  if (!value || !isStoreHost(name)) return null
  // Two databases may share a server.
  const prefix = name.replace(/_?(?:HOST|HOSTNAME|SERVER)$/, '')
  const database = ['NAME', 'DATABASE', 'DB'].map(part => env[`${prefix}_${part}`] ?? env[`${prefix}${part}`])
  return `${prefix} ${value} ${database.find(Boolean) ?? ''}`.toLowerCase()
}
