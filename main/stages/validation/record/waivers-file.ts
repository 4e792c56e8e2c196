// The waivers of each project, in the application's own folder.

import type { WaiverTarget } from '../../../core/bridge/validation'
import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'
import type { Waiver, Waivers } from '../records'

const known = new Map<string, Waivers>()

const fileOf = (projectId: string) => settingsFile<Waivers>(projectFile('stage09', projectId, 'waivers.json'))

/** Entries that cover nothing now stay: the same failure may come back. */
export function waiversOf(projectId: string): Waivers {
  const file = fileOf(projectId)
  const waivers = known.get(file.path()) ?? waiversIn(file.read())
  known.set(file.path(), waivers)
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
  known.set(file.path(), changed)
  file.write(changed)
}

/** Anything may stand in a file. */
const waiversIn = ({ scenarios, requirements }: Partial<Waivers>): Waivers => ({
  scenarios: entriesIn(scenarios),
  requirements: entriesIn(requirements),
})

const entriesIn = (stored: unknown): Record<string, Waiver> =>
  Object.fromEntries(Object.entries(isObject(stored) ? stored : {}).filter(isEntry))

function isEntry(entry: [string, unknown]): entry is [string, Waiver] {
  const [, waiver] = entry
  return isObject(waiver) && [waiver.name, waiver.problem, waiver.note, waiver.at].every(isText)
}

const isText = (value: unknown) => typeof value === 'string'
