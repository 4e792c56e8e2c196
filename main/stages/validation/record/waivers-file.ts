// The waivers of each project, in the application's own folder.

import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { WaiverTarget } from '../../../core/bridge/validation'
import { replaceFile } from '../../../core/replace-file'
import { shell } from '../../../core/shell'
import { isObject, parseJson } from '../../common/text'
import type { Waiver, Waivers } from '../records'
import { fileNameOf } from './paths'

const known = new Map<string, Waivers>()

const fileOf = (projectId: string) =>
  join(shell().app.path('userData'), fileNameOf(projectId, 'waivers.json'))

/** Entries that cover nothing now stay: the same failure may come back. */
export function waiversOf(projectId: string): Waivers {
  const file = fileOf(projectId)
  const waivers = known.get(file) ?? read(file)
  known.set(file, waivers)
  return waivers
}

/** Null takes it back. Throws when it can't be written; it counts until the application ends all the same. */
export function setWaiver(
  projectId: string,
  { kind, id }: WaiverTarget,
  waiver: Omit<Waiver, 'at'> | null,
): void {
  const file = fileOf(projectId)
  const waivers = waiversOf(projectId)
  const map = kind === 'scenario' ? 'scenarios' : 'requirements'
  const { [id]: _, ...others } = waivers[map]
  const entry = waiver && { [id]: { ...waiver, at: new Date().toISOString() } }
  const changed = { ...waivers, [map]: { ...others, ...entry } }
  known.set(file, changed)
  mkdirSync(dirname(file), { recursive: true })
  replaceFile(file, `${JSON.stringify(changed, null, 1)}\n`, 0o600)
}

function read(file: string): Waivers {
  let text = ''
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    // Nobody has ignored anything yet.
  }
  const stored = parseJson(text)
  const { scenarios, requirements } = isObject(stored) ? stored : {}
  return { scenarios: entriesIn(scenarios), requirements: entriesIn(requirements) }
}

const entriesIn = (stored: unknown): Record<string, Waiver> =>
  Object.fromEntries(Object.entries(isObject(stored) ? stored : {}).filter(isEntry))

function isEntry(entry: [string, unknown]): entry is [string, Waiver] {
  const [, waiver] = entry
  return isObject(waiver) && [waiver.name, waiver.problem, waiver.note, waiver.at].every(isText)
}

const isText = (value: unknown) => typeof value === 'string'
