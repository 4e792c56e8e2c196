// How far a stage may mend its failures by itself: whether the user wants it, how often it was tried, and what came of it.

import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../core/replace-file'
import { shell } from '../../core/shell'
import { isObject, parseJson } from './text'

/** In a row. */
export const AUTO_MAX = 3
const KEPT_NOTES = 30
export const SHOWN_NOTES = 8

export interface AutoFixState<Note> {
  /** Null: the user hasn't said. */
  chosen: boolean | null
  /** Since the last success, or since a person has taken over. Known until the application ends, like the next. */
  attempts: number
  /** What was tried to mend, as a text for each attempt. */
  signatures: string[]
  /** Oldest first. */
  trail: Note[]
}

export interface AutoFix<Note extends { at: string }> {
  of(projectId: string): AutoFixState<Note>
  choose(projectId: string, chosen: boolean): void
  note(projectId: string, note: Omit<Note, 'at'>): void
  reset(projectId: string): void
}

/** `fileOf` names a project's file in the application's own folder. */
export function autoFixOf<Note extends { at: string }>(fileOf: (projectId: string) => string): AutoFix<Note> {
  const states = new Map<string, AutoFixState<Note>>()
  const place = (projectId: string) => join(shell().app.path('userData'), fileOf(projectId))

  function of(projectId: string): AutoFixState<Note> {
    const file = place(projectId)
    const known = states.get(file) ?? read(file)
    states.set(file, known)
    return known
  }

  /** What can't be written is known until the application ends. */
  function save(projectId: string): void {
    const state = of(projectId)
    state.trail = state.trail.slice(-KEPT_NOTES)
    const { chosen, trail } = state
    const file = place(projectId)
    try {
      mkdirSync(dirname(file), { recursive: true })
      replaceFile(
        file,
        JSON.stringify({ ...(chosen !== null && { enabled: chosen }), trail }, null, 1),
        0o600,
      )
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

/** Nothing was kept, or nothing that can be read. */
function read<Note>(file: string): AutoFixState<Note> {
  let text = ''
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    // Nothing has failed yet.
  }
  const stored = parseJson(text)
  const { enabled, trail } = isObject(stored) ? stored : {}
  return {
    ...{ chosen: typeof enabled === 'boolean' ? enabled : null, attempts: 0, signatures: [] },
    trail: Array.isArray(trail) ? (trail.filter(isObject) as Note[]) : [],
  }
}
