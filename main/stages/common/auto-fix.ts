// How far a stage may mend its failures by itself: whether the user wants it, how often it was tried, and what came of it.

import { settingsFile } from '../../core/settings-file'
import { isObject } from './text'

/** In a row. */
export const AUTO_MAX = 3
const KEPT_NOTES = 30
export const SHOWN_NOTES = 8

interface AutoFixState<Note> {
  /** Null: the user hasn't said. */
  chosen: boolean | null
  /** Since the last success, or since a person has taken over. Known until the application ends, like the next. */
  attempts: number
  /** What was tried to mend, as a text for each attempt. */
  signatures: string[]
  /** Oldest first. */
  trail: Note[]
}

interface AutoFix<Note extends { at: string }> {
  of(projectId: string): AutoFixState<Note>
  choose(projectId: string, chosen: boolean): void
  note(projectId: string, note: Omit<Note, 'at'>): void
  reset(projectId: string): void
}

/** `nameOf` names a project's file in the user-data folder. */
export function autoFixOf<Note extends { at: string }>(nameOf: (projectId: string) => string): AutoFix<Note> {
  const states = new Map<string, AutoFixState<Note>>()
  const fileOf = (projectId: string) => settingsFile<Kept>(nameOf(projectId))

  function of(projectId: string): AutoFixState<Note> {
    const file = fileOf(projectId)
    const known = states.get(file.path()) ?? stateIn<Note>(file.read())
    states.set(file.path(), known)
    return known
  }

  /** What can't be written is known until the application ends. */
  function save(projectId: string): void {
    const state = of(projectId)
    state.trail = state.trail.slice(-KEPT_NOTES)
    const { chosen, trail } = state
    try {
      fileOf(projectId).write({ ...(chosen !== null && { enabled: chosen }), trail })
    } catch (error) {
      console.warn('[plovin] What was fixed automatically can’t be kept:', error)
    }
  }

  return {
    of,
    choose(projectId, chosen) {
      of(projectId).chosen = chosen
      save(projectId)
    },
    note(projectId, note) {
      of(projectId).trail.push({ ...note, at: new Date().toISOString() } as Note)
      save(projectId)
    },
    reset: projectId => void Object.assign(of(projectId), { attempts: 0, signatures: [] }),
  }
}

interface Kept {
  enabled?: unknown
  trail: unknown
}

/** Anything may stand in a file. */
const stateIn = <Note>({ enabled, trail }: Partial<Kept>): AutoFixState<Note> => ({
  chosen: typeof enabled === 'boolean' ? enabled : null,
  attempts: 0,
  signatures: [],
  trail: Array.isArray(trail) ? (trail.filter(isObject) as Note[]) : [],
})
