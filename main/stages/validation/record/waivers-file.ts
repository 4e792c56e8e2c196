// Keeps the waivers of a project (failures that the reviewer ignores) in a file on this computer.

import type { WaiverTarget } from '../../../core/bridge/validation'
import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'
import type { Waiver, Waivers } from '../records'

/** By the path of the file. */
const waiversByFile = new Map<string, Waivers>()

const fileOf = (projectId: string) => settingsFile<Waivers>(projectFile('stage09', projectId, 'waivers.json'))

/** Waivers of failures that are gone are kept: the same failure may come back. */
export function waiversOf(projectId: string): Waivers {
  const file = fileOf(projectId)
  const waivers = waiversByFile.get(file.path()) ?? readWaivers(file.read())
  waiversByFile.set(file.path(), waivers)
  return waivers
}

/**
 * Sets a waiver, or removes it with null. Throws when the file can't be written. The change then counts until the application
 * ends.
 */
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
  waiversByFile.set(file.path(), changed)
  file.write(changed)
}

/** Leaves out everything without the right form: the file may be damaged. */
const readWaivers = ({ scenarios, requirements }: Partial<Waivers>): Waivers => ({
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
