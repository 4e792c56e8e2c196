// A stage can fix its failures by itself when the user allows it. Here stands whether they do, how often it was tried, and
// what came of it.

import { settingsFile } from '../../core/settings-file'
import { isObject } from './text'

/** So many attempts are made in a row, before a person has to look. */
export const AUTO_MAX = 3
const KEPT_NOTES = 30
/** So many of the newest notes are shown on the screen. */
export const SHOWN_NOTES = 8

interface AutoFixState<Note> {
  /** Whether the user wants it. Null: they haven't said. */
  chosen: boolean | null
  /** How often it was tried since the last success, or since a person has taken over. It isn't written to disk. */
  attempts: number
  /** The failure that each attempt was to fix, as a text that the same failure has again. It isn't written to disk. */
  signatures: string[]
  /** What was done, for the screen. Oldest first. */
  trail: Note[]
}

interface AutoFix<Note extends { at: string }> {
  stateOf(projectId: string): AutoFixState<Note>
  choose(projectId: string, chosen: boolean): void
  /** Adds a note to the trail. */
  note(projectId: string, note: Omit<Note, 'at'>): void
  /** Begins to count the attempts anew. */
  reset(projectId: string): void
}

/** `nameOf` names a project's file in the user-data folder. */
export function autoFixOf<Note extends { at: string }>(nameOf: (projectId: string) => string): AutoFix<Note> {
  const states = new Map<string, AutoFixState<Note>>()
  const fileOf = (projectId: string) => settingsFile<Kept>(nameOf(projectId))

  function stateOf(projectId: string): AutoFixState<Note> {
    const file = fileOf(projectId)
    const state = states.get(file.path()) ?? stateIn<Note>(file.read())
    states.set(file.path(), state)
    return state
  }

  /** When the file can't be written, the state still counts until the application ends. */
  function save(projectId: string): void {
    const state = stateOf(projectId)
    state.trail = state.trail.slice(-KEPT_NOTES)
    const { chosen, trail } = state
    try {
      fileOf(projectId).write({ ...(chosen !== null && { enabled: chosen }), trail })
    } catch (error) {
      console.warn('[plovin] What was fixed automatically can’t be kept:', error)
    }
  }

  return {
    stateOf,
    choose(projectId, chosen) {
      stateOf(projectId).chosen = chosen
      save(projectId)
    },
    note(projectId, note) {
      stateOf(projectId).trail.push({ ...note, at: new Date().toISOString() } as Note)
      save(projectId)
    },
    reset(projectId) {
      const state = stateOf(projectId)
      state.attempts = 0
      state.signatures = []
    },
  }
}

/** What the file holds. */
interface Kept {
  enabled?: unknown
  trail: unknown
}

/** Reads the file's content with care: a person may have changed it. */
const stateIn = <Note>({ enabled, trail }: Partial<Kept>): AutoFixState<Note> => ({
  chosen: typeof enabled === 'boolean' ? enabled : null,
  attempts: 0,
  signatures: [],
  trail: Array.isArray(trail) ? (trail.filter(isObject) as Note[]) : [],
})
